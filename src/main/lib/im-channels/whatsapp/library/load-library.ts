import { Readable } from 'node:stream';
import { pathToFileURL } from 'node:url';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import type { ClientLogLevel, ConnectOptions, WhatsAppLibrary } from './whatsapp-library.ts';

/** The part of the installed package that is used here. */
interface ClientPackage extends Pick<WhatsAppLibrary, 'initAuthCreds' | 'BufferJSON'> {
  makeWASocket(config: Record<string, unknown>): ReturnType<WhatsAppLibrary['connect']>;
  downloadMediaMessage(
    message: unknown,
    type: 'stream',
    options: object,
    context: object,
  ): Promise<Readable>;
  getContentType(message: unknown): string | undefined;
  proto: { Message: { AppStateSyncKeyData: { fromObject(value: unknown): unknown } } };
}

/** Loads the client from the add-on. `entry` is its main file. */
export async function loadWhatsAppLibrary(entry: string): Promise<WhatsAppLibrary> {
  const client = (await import(pathToFileURL(entry).href)) as ClientPackage;
  return {
    BufferJSON: client.BufferJSON,
    initAuthCreds: () => client.initAuthCreds(),
    createAppStateSyncKey: (value) => client.proto.Message.AppStateSyncKeyData.fromObject(value),
    getMessageContentType: (message) => client.getContentType(message),
    async downloadMediaMessage(message, _type, options, { reuploadRequest, maxBytes }) {
      const logger = createClientLogger(() => {});
      const context = { reuploadRequest, logger };
      const file = await client.downloadMediaMessage(message, 'stream', options, context);
      // The client itself knows no limit.
      return readBoundedBody(new Response(Readable.toWeb(file) as BodyInit), maxBytes);
    },
    connect({ agent, log, ...options }) {
      return client.makeWASocket({
        ...options,
        agent,
        fetchAgent: agent,
        logger: createClientLogger(log),
        // The phone keeps notifying the user.
        markOnlineOnConnect: false,
        syncFullHistory: false,
        emitOwnEvents: false,
      });
    },
  };
}

/** The client logs a record first and then the message. */
function createClientLogger(log: ConnectOptions['log']): object {
  const write =
    (level: ClientLogLevel) =>
    (...args: unknown[]): void => {
      const message = args.findLast((argument) => typeof argument === 'string') ?? '';
      log(
        level,
        message,
        args.filter((argument) => argument !== message),
      );
    };
  const logger = {
    level: 'info',
    child: () => logger,
    trace: () => {},
    debug: write('debug'),
    info: write('info'),
    warn: write('warn'),
    error: write('error'),
  };
  return logger;
}
