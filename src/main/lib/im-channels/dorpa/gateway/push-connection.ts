import * as z from 'zod';
import { ReconnectingSocket } from '#main/lib/network/reconnecting-socket.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { extractNetworkCause } from '../../framework/platform-adapter/network-cause.ts';
import type { DorpaGateway } from './dorpa-gateway.ts';

const messageSchema = z.object({
  type: z.string(),
  headers: z.object({ topic: z.string(), messageId: z.string() }),
  /** A record, or its JSON text. */
  data: z.unknown().optional(),
});

export type PushedMessage = z.infer<typeof messageSchema>;

interface Deps {
  gateway: Pick<DorpaGateway, 'sendInSession' | 'baseUrl'>;
  /** Handles a message. If it throws, the gateway delivers the message again. */
  onMessage: (message: PushedMessage) => Promise<void>;
  report: (status: 'connecting' | 'connected') => void;
  log: CategoryLogger;
}

/** Creates the socket over which the gateway delivers the robot's messages. */
export function createPushConnection({
  gateway,
  onMessage,
  report,
  log,
}: Deps): ReconnectingSocket {
  let isRetry = false;

  const receive = async (text: string, reply: (text: string) => void): Promise<void> => {
    const message = messageSchema.safeParse(parseJson(text)).data;
    if (!message) return;
    const { messageId } = message.headers;
    let code = 200;
    try {
      await onMessage(message);
    } catch (error) {
      code = 500;
      const cause = extractNetworkCause(error);
      log.warn('Failed to handle a pushed dorpa message', { cause });
    }
    reply(JSON.stringify({ code, headers: { messageId } }));
  };

  return new ReconnectingSocket({
    connect(open) {
      report('connecting');
      const address = `${gateway.baseUrl.replace(/^http/, 'ws')}/v1/stream`;
      return gateway.sendInSession((token) => open(address, { Authorization: `Bearer ${token}` }));
    },
    onOpen() {
      report('connected');
      if (isRetry) log.info('Dorpa reconnected successfully');
    },
    onMessage: (data, reply) => void receive(data.toString(), reply),
    onRetry({ attempt, delayMs, error }) {
      isRetry = true;
      report('connecting');
      const cause = error && extractNetworkCause(error);
      if (cause) log.warn('Dorpa reconnect attempt failed, will retry', { cause });
      log.info('Scheduling dorpa reconnect', { attempt, delayMs });
    },
    log,
  });
}
