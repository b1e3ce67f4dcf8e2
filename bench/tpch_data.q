/ The eight tables of TPC-H as text for tpch.mjs: vorlen tpch_data.q FOLDER SCALE
/ Their shape, keys and distributions are those of the benchmark, the random numbers our own.
folder:.z.x 0
scale:"F"$.z.x 1
\S 42
\P 12

rows:{"j"$scale*x}
one_of:{[n;lists]`$" "sv'flip n?/:" "vs'lists} / a word of each list
cents:%[;100]
numbered:{[name;n]name,/:-9#'"00000000",/:string 1+til n}
pieces:{[text;sizes](0,-1_sums sizes)_sum[sizes]#text}
within_sizes:{[n;least;most]least+n?1+most-least}

/ Comments are pieces of one long text.
words:" "vs"furious sly careful blithe quick fluffy slow quiet ruthless close dogged daring brave idle busy regular final ",
  "ironic even bold silent special pending express unusual foxes ideas theodolites instructions dependencies excuses ",
  "platelets courts dolphins multipliers warthogs packages requests accounts deposits sleep wake are cajole haggle nag ",
  "use boost affix detect integrate maintain was lose solve print doze run sometimes always never furiously slyly"
pool:" "sv 4000000?words
comments:{[n;least;most]pieces[rand[1000]_pool;within_sizes[n;least;most]]}
addresses:{[n]pieces[1000000?.Q.an," ,";within_sizes[n;10;40]]}
phones:{[nations]"-"sv'flip string(10+nations;100+n?900;100+n?900;1000+(n:count nations)?9000)}

write:{[name;t](`$":",folder,"/",name,".csv")0:"|"0:t;}

region:([]r_regionkey:til 5;r_name:`AFRICA`AMERICA`ASIA`EUROPE,`$"MIDDLE EAST")
write["region"]update r_comment:comments[5;31;115]from region

nations:`$"|"vs"ALGERIA|ARGENTINA|BRAZIL|CANADA|EGYPT|ETHIOPIA|FRANCE|GERMANY|INDIA|INDONESIA|IRAN|IRAQ|JAPAN|JORDAN|KENYA|",
  "MOROCCO|MOZAMBIQUE|PERU|CHINA|ROMANIA|SAUDI ARABIA|VIETNAM|RUSSIA|UNITED KINGDOM|UNITED STATES"
write["nation"]([]n_nationkey:til 25;n_name:nations;n_regionkey:0 1 1 1 4 0 3 3 2 2 4 4 2 4 0 0 0 1 2 3 4 2 3 3 1;
  n_comment:comments[25;31;114])

suppliers:rows 10000
s_nationkey:suppliers?25
s_comment:@[comments[suppliers;40;80];where 0=suppliers?2000;{"Customer ",x," Complaints"}]
write["supplier"]([]s_suppkey:1+til suppliers;s_name:numbered["Supplier#";suppliers];s_address:addresses suppliers;s_nationkey;
  s_phone:phones s_nationkey;s_acctbal:cents -99999+suppliers?1100000;s_comment)

parts:rows 200000
colors:" "vs"almond antique aquamarine azure beige bisque black blanched blue blush brown burlywood chartreuse chiffon ",
  "chocolate coral cornflower cream cyan dark deep dim dodger drab firebrick floral forest frosted gainsboro ghost gold ",
  "green grey honeydew hot indian ivory khaki lace lavender lawn lemon light lime linen magenta maroon medium metallic ",
  "midnight mint misty moccasin navajo navy olive orange orchid pale papaya peach peru pink plum powder puff purple red ",
  "rose rosy royal saddle salmon sandy seashell sienna sky slate smoke snow spring steel tan thistle tomato turquoise ",
  "violet wheat white yellow"
price:{[p]90000+((p div 10)mod 20001)+100*p mod 1000} / in cents
maker:1+parts?5
write["part"]([]p_partkey:1+til parts;p_name:{[c;i]" "sv -5?c}[colors]each til parts;p_mfgr:`$"Manufacturer#",/:string maker;
  p_brand:`$"Brand#",/:string(10*maker)+1+parts?5;
  p_type:one_of[parts;("STANDARD SMALL MEDIUM LARGE ECONOMY PROMO";"ANODIZED BURNISHED PLATED POLISHED BRUSHED";
    "TIN NICKEL BRASS STEEL COPPER")];
  p_size:1+parts?50;p_container:one_of[parts;("SM LG MED JUMBO WRAP";"CASE BOX BAG JAR PKG PACK CAN DRUM")];
  p_retailprice:cents price 1+til parts;p_comment:comments[parts;5;22])

supplier_of:{[p;i]1+(p+i*(suppliers div 4)+(p-1)div suppliers)mod suppliers} / each part has four
p:1+til[4*parts]div 4
write["partsupp"]([]ps_partkey:p;ps_suppkey:supplier_of[p;til[4*parts]mod 4];ps_availqty:1+(4*parts)?9999;
  ps_supplycost:cents 100+(4*parts)?99901;ps_comment:comments[4*parts;49;198])

customers:rows 150000
c_nationkey:customers?25
write["customer"]([]c_custkey:1+til customers;c_name:numbered["Customer#";customers];c_address:addresses customers;c_nationkey;
  c_phone:phones c_nationkey;c_acctbal:cents -99999+customers?1100000;
  c_mktsegment:customers?`AUTOMOBILE`BUILDING`FURNITURE`MACHINERY`HOUSEHOLD;c_comment:comments[customers;29;116])

/ One customer in three has no orders; eight order numbers are used, the next 24 are not.
n:rows 1500000
today:1995.06.17
buyers:(1+til customers)except 3*til 1+customers div 3
orders:([]o_orderkey:1+(32*til[n]div 8)+til[n]mod 8;o_custkey:n?buyers;o_orderdate:1992.01.01+n?2406)
order:where 1+n?7
m:count order
l:([]l_orderkey:orders[`o_orderkey]order;l_partkey:1+m?parts;l_linenumber:1+til[m]-(where differ order)(sums differ order)-1;
  l_quantity:1+m?50;l_discount:m?11;l_tax:m?9;l_shipdate:orders[`o_orderdate][order]+1+m?121)
l:update l_extendedprice:l_quantity*price l_partkey,l_receiptdate:l_shipdate+1+m?30 from l
total:sum each(where differ order)cut exec l_extendedprice*(100-l_discount)*100+l_tax from l
open:sum each(where differ order)cut l[`l_shipdate]>today
lines:count each group order
write["orders"]select o_orderkey,o_custkey,o_orderstatus:?[open=0;`F;?[open=value lines;`O;`P]],
  o_totalprice:cents(total+5000)div 10000,o_orderdate,
  o_orderpriority:n?`$"|"vs"1-URGENT|2-HIGH|3-MEDIUM|4-NOT SPECIFIED|5-LOW",
  o_clerk:("Clerk#",/:-9#'"00000000",/:string 1+til 1|rows 1000)n?1|rows 1000,o_shippriority:0,
  o_comment:comments[n;19;78]from orders
write["lineitem"]select l_orderkey,l_partkey,l_suppkey:supplier_of[l_partkey;m?4],l_linenumber,l_quantity,
  l_extendedprice:cents l_extendedprice,l_discount:cents l_discount,l_tax:cents l_tax,
  l_returnflag:?[l_receiptdate>today;`N;m?`R`A],l_linestatus:?[l_shipdate>today;`O;`F],l_shipdate,
  l_commitdate:orders[`o_orderdate][order]+30+m?61,l_receiptdate,
  l_shipinstruct:m?`$"|"vs"DELIVER IN PERSON|COLLECT COD|NONE|TAKE BACK RETURN",
  l_shipmode:m?`$"|"vs"REG AIR|AIR|RAIL|SHIP|TRUCK|MAIL|FOB",l_comment:comments[m;10;43]from l
exit 0
