import type { GrowthSource } from '#main/lib/observability/usage/growth-source.ts';

/** The state travels in two URLs, which some proxies cut off at 4 KiB. */
const maxStateLength = 2048;

/** Returns the OAuth `state`: the plain nonce, or the nonce together with the installation's attribution. */
export function encodeNativeOAuthGrowthState(
  nonce: string,
  source: GrowthSource | undefined,
): string {
  if (!source?.attributionId.trim()) return nonce;
  const encode = (tracking_params: GrowthSource['trackingParams']): string => {
    const growth = {
      attribution_id: source.attributionId,
      origin_client_type: 'pc',
      tracking_params,
    };
    return Buffer.from(JSON.stringify({ nuvikwork_growth: 1, nonce, growth })).toString(
      'base64url',
    );
  };
  const state = encode(source.trackingParams);
  return state.length > maxStateLength ? encode({}) : state;
}
