import type { ChannelMessageAdapter, ChannelMessageCapabilities } from './channel-plugin.ts';

interface ContractViolation {
  code: 'final_delivery_missing' | 'live_updates_missing' | 'text_missing' | 'media_limit_invalid';
}

/** Lists the declared capabilities that the adapter cannot serve. An empty list means that it serves them all. */
export function validateChannelMessageContract(
  { content, live, limits }: ChannelMessageCapabilities,
  adapter: Partial<ChannelMessageAdapter>,
): ContractViolation[] {
  const checks: [code: ContractViolation['code'], isBroken: boolean][] = [
    ['final_delivery_missing', typeof adapter.sendFinal !== 'function'],
    ['live_updates_missing', (live.text || live.card) && typeof adapter.updateLive !== 'function'],
    // Notices and questions are sent as text wherever a platform has nothing better.
    ['text_missing', !content.text],
    ['media_limit_invalid', limits.maxMediaCount !== undefined && limits.maxMediaCount < 0],
  ];
  return checks.flatMap(([code, isBroken]) => (isBroken ? [{ code }] : []));
}
