import * as z from 'zod';
import type { ChannelStateStore } from '../plugins/channel-plugin.ts';

const welcomeStateSchema = z.object({
  status: z.enum(['sent', 'failed']),
  attempts: z.number(),
  /** In milliseconds. */
  updatedAt: z.number(),
});

/** Whether a conversation has been welcomed. */
export type WelcomeState = z.infer<typeof welcomeStateSchema>;

/** Returns undefined if the conversation has not been welcomed, or if the record is damaged. */
export function readWelcomeState(state: ChannelStateStore, key: string): WelcomeState | undefined {
  return welcomeStateSchema.safeParse(state.get(stateKey(key))).data;
}

export function writeWelcomeState(
  state: ChannelStateStore,
  key: string,
  welcome: WelcomeState,
): void {
  state.set(stateKey(key), welcome);
}

function stateKey(key: string): string {
  return `welcome:${key}`;
}
