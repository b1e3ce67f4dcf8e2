/ The 22 queries of TPC-H as functions q1 to q22, over tables that `tpch.mjs` has made: its first argument names their
/ folder. Dimensions are keyed, so that they are looked up like dictionaries, and a query joins only what it reads.
folder:.z.x 0
scale:"F"$.z.x 1
milliseconds:{start:.z.p;x[];1e-6*"j"$.z.p-start}
\P 17
read:{[name;types](types;enlist"|")0:`$":",folder,"/",name,".csv"}
region:1!read["region";"JS*"]
nation:1!read["nation";"JSJ*"]
supplier:1!read["supplier";"J**J*F*"]
part:1!read["part";"J*SSSJSF*"]
partsupp:2!read["partsupp";"JJJF*"]
customer:1!read["customer";"J**J*FS*"]
orders:1!read["orders";"JJSFDS*J*"]
lineitem:read["lineitem";"JJJJFFFFSSDDDSS*"]
.Q.gc[];

nations_of:{exec n_nationkey from nation where n_regionkey in exec r_regionkey from region where r_name=x}
nation_named:{exec n_nationkey from nation where n_name=x}

q1:{
  select sum_qty:sum l_quantity,sum_base_price:sum l_extendedprice,sum_disc_price:sum l_extendedprice*1-l_discount,
    sum_charge:sum l_extendedprice*(1-l_discount)*1+l_tax,avg_qty:avg l_quantity,avg_price:avg l_extendedprice,
    avg_disc:avg l_discount,count_order:count i
    by l_returnflag,l_linestatus from lineitem where l_shipdate<=1998.12.01-90
  }

q2:{
  s:select s_suppkey,s_acctbal,s_name,s_nationkey,s_address,s_phone,s_comment from supplier
    where s_nationkey in nations_of`EUROPE;
  p:select p_partkey,p_mfgr from part where p_size=15,p_type like"*BRASS";
  t:select p_partkey:ps_partkey,s_suppkey:ps_suppkey,ps_supplycost from partsupp
    where ps_partkey in p`p_partkey,ps_suppkey in s`s_suppkey;
  t:select from t where ps_supplycost=(min;ps_supplycost)fby p_partkey;
  t:(t lj 1!s)lj 1!p;
  t:100 sublist`s_acctbal xdesc`n_name`s_name`p_partkey xasc update n_name:nation[([]n_nationkey:s_nationkey);`n_name]from t;
  select s_acctbal,s_name,n_name,p_partkey,p_mfgr,s_address,s_phone,s_comment from t
  }

q3:{
  c:exec c_custkey from customer where c_mktsegment=`BUILDING;
  o:1!select l_orderkey:o_orderkey,o_orderdate,o_shippriority from orders where o_orderdate<1995.03.15,o_custkey in c;
  r:select revenue:sum l_extendedprice*1-l_discount by l_orderkey from lineitem
    where l_shipdate>1995.03.15,l_orderkey in exec l_orderkey from o;
  10 sublist`revenue xdesc`o_orderdate xasc(0!r)lj o
  }

q4:{
  o:exec o_orderkey from orders where o_orderdate within 1993.07.01 1993.09.30;
  late:exec l_orderkey from lineitem where l_orderkey in o,l_commitdate<l_receiptdate;
  select order_count:count i by o_orderpriority from orders where o_orderkey in late
  }

q5:{
  s:exec s_suppkey!s_nationkey from supplier where s_nationkey in nations_of`ASIA;
  c:exec c_custkey!c_nationkey from customer where c_nationkey in nations_of`ASIA;
  o:exec o_orderkey!c o_custkey from orders where o_orderdate within 1994.01.01 1994.12.31,o_custkey in key c;
  l:select s_nationkey:s l_suppkey,c_nationkey:o l_orderkey,l_extendedprice,l_discount from lineitem
    where l_orderkey in key o,l_suppkey in key s;
  r:select revenue:sum l_extendedprice*1-l_discount by s_nationkey from l where s_nationkey=c_nationkey;
  `revenue xdesc select n_name:nation[([]n_nationkey:s_nationkey);`n_name],revenue from r
  }

q6:{
  select revenue:sum l_extendedprice*l_discount from lineitem
    where l_shipdate within 1994.01.01 1994.12.31,l_discount within .05 .07,l_quantity<24
  }

q7:{
  n:exec n_nationkey!n_name from nation where n_name in`FRANCE`GERMANY;
  s:exec s_suppkey!n s_nationkey from supplier where s_nationkey in key n;
  c:exec c_custkey!n c_nationkey from customer where c_nationkey in key n;
  o:exec o_orderkey!c o_custkey from orders where o_custkey in key c;
  l:select supp_nation:s l_suppkey,cust_nation:o l_orderkey,l_shipdate,l_extendedprice,l_discount from lineitem
    where l_suppkey in key s,l_orderkey in key o,l_shipdate within 1995.01.01 1996.12.31;
  select revenue:sum l_extendedprice*1-l_discount by supp_nation,cust_nation,l_year:l_shipdate.year from l
    where supp_nation<>cust_nation
  }

q8:{
  p:exec p_partkey from part where p_type=`$"ECONOMY ANODIZED STEEL";
  c:exec c_custkey from customer where c_nationkey in nations_of`AMERICA;
  s:exec s_suppkey from supplier where s_nationkey in nation_named`BRAZIL;
  o:exec o_orderkey!o_orderdate.year from orders where o_orderdate within 1995.01.01 1996.12.31,o_custkey in c;
  l:select o_year:o l_orderkey,brazil:l_suppkey in s,volume:l_extendedprice*1-l_discount from lineitem
    where l_partkey in p,l_orderkey in key o;
  select mkt_share:(sum volume*brazil)%sum volume by o_year from l
  }

q9:{
  p:exec p_partkey from part where p_name like"*green*";
  l:select ps_partkey:l_partkey,ps_suppkey:l_suppkey,o_orderkey:l_orderkey,l_quantity,volume:l_extendedprice*1-l_discount
    from lineitem where l_partkey in p;
  l:select n_nationkey:supplier[([]s_suppkey:ps_suppkey);`s_nationkey],o_year:`year$orders[([]o_orderkey);`o_orderdate],
    amount:volume-l_quantity*partsupp[([]ps_partkey;ps_suppkey);`ps_supplycost]from l;
  r:0!select sum_profit:sum amount by n_nationkey,o_year from l;
  `nation xasc`o_year xdesc select nation:nation[([]n_nationkey);`n_name],o_year,sum_profit from r
  }

q10:{
  o:exec o_orderkey!o_custkey from orders where o_orderdate within 1993.10.01 1993.12.31;
  r:select revenue:sum l_extendedprice*1-l_discount by c_custkey:o l_orderkey from lineitem
    where l_returnflag=`R,l_orderkey in key o;
  r:(20 sublist`revenue xdesc 0!r)lj customer;
  select c_custkey,c_name,revenue,c_acctbal,n_name:nation[([]n_nationkey:c_nationkey);`n_name],c_address,c_phone,c_comment
    from r
  }

q11:{
  s:exec s_suppkey from supplier where s_nationkey in nation_named`GERMANY;
  v:select v:sum ps_supplycost*ps_availqty by ps_partkey from partsupp where ps_suppkey in s;
  `v xdesc 0!select from v where v>.0001*sum[v]%scale
  }

q12:{
  l:select l_shipmode,p:orders[([]o_orderkey:l_orderkey);`o_orderpriority]from lineitem
    where l_receiptdate within 1994.01.01 1994.12.31,l_shipmode in`MAIL`SHIP,l_commitdate<l_receiptdate,
      l_shipdate<l_commitdate;
  select high_line_count:sum urgent,low_line_count:sum not urgent by l_shipmode
    from update urgent:p in`$("1-URGENT";"2-HIGH")from l
  }

q13:{
  o:select c_count:count i by c_custkey:o_custkey from orders where not o_comment rlike"special.*requests";
  c:update c_count:0^c_count from(select c_custkey from customer)lj o;
  `custdist`c_count xdesc 0!select custdist:count i by c_count from c
  }

q14:{
  promo:exec p_partkey from part where p_type like"PROMO*";
  l:select promo:l_partkey in promo,v:l_extendedprice*1-l_discount from lineitem
    where l_shipdate within 1995.09.01 1995.09.30;
  select promo_revenue:100*(sum v*promo)%sum v from l
  }

q15:{
  r:select total_revenue:sum l_extendedprice*1-l_discount by s_suppkey:l_suppkey from lineitem
    where l_shipdate within 1996.01.01 1996.03.31;
  r:(0!select from r where total_revenue=max total_revenue)lj supplier;
  select s_suppkey,s_name,s_address,s_phone,total_revenue from r
  }

q16:{
  s:exec s_suppkey from supplier where s_comment rlike"Customer.*Complaints";
  p:1!select ps_partkey:p_partkey,p_brand,p_type,p_size from part
    where p_brand<>`$"Brand#45",not p_type like"MEDIUM POLISHED*",p_size in 49 14 23 45 19 3 36 9;
  t:(select ps_partkey,ps_suppkey from partsupp where not ps_suppkey in s)ij p;
  `supplier_cnt xdesc 0!select supplier_cnt:count distinct ps_suppkey by p_brand,p_type,p_size from t
  }

q17:{
  p:exec p_partkey from part where p_brand=`$"Brand#23",p_container=`$"MED BOX";
  l:select l_partkey,l_quantity,l_extendedprice from lineitem where l_partkey in p;
  select avg_yearly:sum[l_extendedprice]%7 from l where l_quantity<.2*(avg;l_quantity)fby l_partkey
  }

q18:{
  l:select q:sum l_quantity by o_orderkey:l_orderkey from lineitem;
  t:(0!select from l where q>300)lj 1!select o_orderkey,o_custkey,o_orderdate,o_totalprice from orders;
  t:100 sublist`o_totalprice xdesc`o_orderdate xasc t;
  select c_name:customer[([]c_custkey:o_custkey);`c_name],o_custkey,o_orderkey,o_orderdate,o_totalprice,q from t
  }

q19:{
  l:select l_partkey,l_quantity,v:l_extendedprice*1-l_discount from lineitem
    where l_shipinstruct=`$"DELIVER IN PERSON",l_shipmode in`$("AIR";"REG AIR");
  revenue:{[l;brand;boxes;quantity;size]
    p:exec p_partkey from part where p_brand=brand,p_container in boxes,p_size within(1;size);
    exec sum v from l where l_partkey in p,l_quantity within quantity
    };
  ([]revenue:enlist revenue[l;`$"Brand#12";`$("SM CASE";"SM BOX";"SM PACK";"SM PKG");1 11;5]+
    revenue[l;`$"Brand#23";`$("MED BAG";"MED BOX";"MED PKG";"MED PACK");10 20;10]+
    revenue[l;`$"Brand#34";`$("LG CASE";"LG BOX";"LG PACK";"LG PKG");20 30;15])
  }

q20:{
  p:exec p_partkey from part where p_name like"forest*";
  l:select q:.5*sum l_quantity by ps_partkey:l_partkey,ps_suppkey:l_suppkey from lineitem
    where l_shipdate within 1994.01.01 1994.12.31,l_partkey in p;
  s:exec ps_suppkey from((select ps_partkey,ps_suppkey,ps_availqty from partsupp where ps_partkey in p)ij l)
    where ps_availqty>q;
  `s_name xasc select s_name,s_address from supplier where s_suppkey in s,s_nationkey in nation_named`CANADA
  }

q21:{
  saudi:exec s_suppkey from supplier where s_nationkey in nation_named`$"SAUDI ARABIA";
  o:exec o_orderkey from orders where o_orderstatus=`F;
  l:select l_orderkey,l_suppkey from lineitem where l_suppkey in saudi,l_receiptdate>l_commitdate,l_orderkey in o;
  others:select l_orderkey,l_suppkey,late:l_receiptdate>l_commitdate from lineitem where l_orderkey in l`l_orderkey;
  l:l lj select n:count distinct l_suppkey by l_orderkey from others;
  l:l lj select late:count distinct l_suppkey by l_orderkey from others where late;
  r:select numwait:count i by s_suppkey:l_suppkey from l where n>1,late=1;
  100 sublist`numwait xdesc`s_name xasc select s_name,numwait from(0!r)lj 1!select s_suppkey,s_name from supplier
  }

q22:{
  c:select c_custkey,c_acctbal,cntrycode:2#'c_phone from customer;
  c:select from c where cntrycode in("13";"31";"23";"29";"30";"18";"17");
  c:select from c where c_acctbal>avg c_acctbal where c_acctbal>0;
  0!select numcust:count i,totacctbal:sum c_acctbal by cntrycode from c where not c_custkey in exec o_custkey from orders
  }
