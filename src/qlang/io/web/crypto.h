// The natives behind `.crypto`.
#pragma once

void q_crypto_register();
