import { ReconnectingSocket } from '#main/lib/network/reconnecting-socket.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { acknowledge, readFrame } from './stream-frames.ts';

interface Deps {
  /** Returns the address of a new socket. It is valid for one connection. */
  openConnection: () => Promise<string>;
  /** Handles an event. If it throws, the platform delivers the event again. */
  onEvent: (topic: string, data: string) => Promise<void>;
  onStatus: (status: 'connecting' | 'connected') => void;
  /** Called once if the platform refuses the application or stays out of reach. */
  onFailed: (error: unknown) => void;
  log: CategoryLogger;
}

const maxAttempts = 5;

/** Creates the socket that brings the platform's events. Each is acknowledged once it is handled. */
export function createStreamConnection(deps: Deps): ReconnectingSocket {
  const { openConnection, onEvent, onStatus, onFailed, log } = deps;

  const receive = async (text: string, reply: (text: string) => void): Promise<void> => {
    const frame = readFrame(text);
    if (!frame) return;
    const { topic } = frame.headers;
    if (frame.type === 'SYSTEM') {
      if (topic === 'ping') reply(acknowledge(frame, 200, frame.data));
      // The platform announces that it will cut the connection, for example for maintenance.
      else if (topic === 'disconnect') socket.reconnect();
      return;
    }
    try {
      await onEvent(topic, frame.data);
      reply(acknowledge(frame));
    } catch (error) {
      log.warn('Failed to handle a Tamblo event', { topic, error: errorMessage(error) });
      reply(acknowledge(frame, 500));
    }
  };

  const socket = new ReconnectingSocket({
    async connect(open) {
      onStatus('connecting');
      return open(await openConnection());
    },
    onOpen: () => onStatus('connected'),
    onMessage: (data, reply) => void receive(data.toString(), reply),
    onRetry({ attempt, delayMs, error }) {
      onStatus('connecting');
      if (!error) log.info('Tamblo connection closed', { attempt, delayMs });
      else
        log.warn('Failed to connect to Tamblo', { attempt, delayMs, error: errorMessage(error) });
    },
    onFailed,
    // A refusal does not go away within seconds.
    isFinal: (error) => error instanceof CodedError,
    maxAttempts,
    log,
  });
  return socket;
}
