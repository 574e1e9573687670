import { onTestFinished } from 'vitest';
import { startChannel } from '../../test/start-channel.ts';
import { createTambloPlugin } from '../plugin.ts';
// Loads the channel's code before the tests, whose time is limited.
import '../runtime/start.ts';
import { TambloStandIn } from './tamblo-stand-in.ts';

export async function startTamblo(): Promise<TambloStandIn> {
  const tamblo = await TambloStandIn.start();
  onTestFinished(() => tamblo.close());
  return tamblo;
}

/** Starts the platform and a channel that is connected to it. */
export async function startConversation(config: Record<string, unknown> = {}, accept?: () => void) {
  const tamblo = await startTamblo();
  const plugin = createTambloPlugin('tamblo');
  const channel = await startChannel(plugin, { ...tamblo.config, ...config }, accept);
  onTestFinished(() => channel.stop());
  return { tamblo, channel, adapter: plugin.message.adapter };
}
