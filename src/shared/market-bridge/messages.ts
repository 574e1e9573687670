import * as z from 'zod';

// The messages between a market page in a frame and the application that shows it.

/** The page calls a method. `id` is its own and comes back in the reply. */
export const bridgeRequestSchema = z.object({
  type: z.literal('nuvikwork:market-request'),
  id: z.string().min(1).max(100),
  method: z.string().min(1).max(100),
  params: z.record(z.string(), z.unknown()).default({}),
});

export type BridgeReply = { type: 'nuvikwork:market-reply'; id: string } & (
  | { ok: true; result?: unknown }
  | { ok: false; error: string }
);

export interface BridgeEvent {
  type: 'nuvikwork:market-event';
  name: string;
  payload: unknown;
}
