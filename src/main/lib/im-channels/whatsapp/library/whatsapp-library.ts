import type { Agent } from 'node:http';

/** The content of a message, with one field that names its type. */
export type MessageContent = Record<string, unknown>;

export interface MessageKey {
  id?: string | null;
  /** The conversation. */
  remoteJid?: string | null;
  /** The conversation under the user's other id: the phone number for a LID, and the other way round. */
  remoteJidAlt?: string | null;
  /** The sender in a group. */
  participant?: string | null;
  participantAlt?: string | null;
  fromMe?: boolean | null;
}

export interface WhatsAppMessage {
  key: MessageKey;
  message?: MessageContent | null;
  pushName?: string | null;
  /** In seconds; a number or an object that converts to one. */
  messageTimestamp?: unknown;
}

/** The library's record of a linked account. It changes while a socket is open. */
export interface Credentials extends Record<string, unknown> {
  me?: { id?: string; lid?: string };
}

/** The values of the Signal protocol, by type and id. */
export interface SignalKeyStore {
  get(type: string, ids: string[]): Promise<Record<string, unknown>>;
  /** Stores values, and deletes those that are null or undefined. */
  set(data: Record<string, Record<string, unknown>>): Promise<void>;
}

export interface WhatsAppAuthState {
  creds: Credentials;
  keys: SignalKeyStore;
}

export interface GroupMetadata extends Record<string, unknown> {
  id: string;
  subject?: string;
}

export interface ConnectionUpdate {
  connection?: 'connecting' | 'open' | 'close';
  /** The text of a new code to scan. */
  qr?: string;
  lastDisconnect?: { error?: unknown };
  /** A restriction of this account's messages to people who have not written to it. */
  reachoutTimeLock?: { isActive?: boolean; timeEnforcementEnds?: Date; enforcementType?: string };
}

export interface SocketEvents {
  'connection.update': ConnectionUpdate;
  'creds.update': unknown;
  /** New messages, also those that arrived while there was no connection. */
  'messages.upsert': { messages: WhatsAppMessage[] };
  /** What became of sent messages. */
  'messages.update': {
    key: MessageKey;
    update: { status?: number | null; messageStubParameters?: unknown };
  }[];
  'lid-mapping.update': { lid: string; pn: string };
  'groups.update': { id?: string }[];
  'group-participants.update': { id: string };
}

export interface SendOptions {
  /** A message that is sent again under its id is shown once. */
  messageId?: string;
  /** How long an upload may make no progress. Without a limit, the client waits for ever. */
  mediaUploadTimeoutMs?: number;
}

/** A connection to WhatsApp. It does not reconnect by itself. */
export interface WhatsAppSocket {
  user?: { id?: string; lid?: string };
  ev: {
    on<Name extends keyof SocketEvents>(
      event: Name,
      listener: (data: SocketEvents[Name]) => void,
    ): void;
  };
  signalRepository: { jidToSignalProtocolAddress(jid: string): string };
  sendMessage(
    jid: string,
    content: Record<string, unknown>,
    options?: SendOptions,
  ): Promise<WhatsAppMessage | undefined>;
  /** Shows or hides in a conversation that this account is writing. */
  sendPresenceUpdate(state: 'composing' | 'paused', jid: string): Promise<void>;
  groupMetadata(jid: string): Promise<GroupMetadata>;
  /** Asks the sender's phone to upload a file again that is no longer on the server. */
  updateMediaMessage(message: WhatsAppMessage): Promise<WhatsAppMessage>;
  /** Removes this computer from the account's linked devices, and closes the connection. */
  logout(): Promise<void>;
  end(error: Error | undefined): unknown;
}

export type ClientLogLevel = 'debug' | 'info' | 'warn' | 'error';

export interface ConnectOptions {
  auth: WhatsAppAuthState;
  agent?: Agent;
  log: (level: ClientLogLevel, message: string, args: unknown[]) => void;
  /** Returns a message that this account sent, for a device that could not read it. */
  getMessage?: (key: MessageKey) => Promise<MessageContent | undefined>;
  cachedGroupMetadata?: (jid: string) => Promise<GroupMetadata | undefined>;
}

/** What the channel needs of a WhatsApp client. The add-on provides it. */
export interface WhatsAppLibrary {
  connect(options: ConnectOptions): WhatsAppSocket;
  initAuthCreds(): Credentials;
  /** Converts records with byte values to JSON and back. */
  BufferJSON: {
    replacer: (key: string, value: unknown) => unknown;
    reviver: (key: string, value: unknown) => unknown;
  };
  createAppStateSyncKey(value: unknown): unknown;
  /** Fails if the file is larger than `maxBytes`. */
  downloadMediaMessage(
    message: WhatsAppMessage,
    type: 'buffer',
    options: Record<string, never>,
    context: { reuploadRequest: WhatsAppSocket['updateMediaMessage']; maxBytes: number },
  ): Promise<unknown>;
  getMessageContentType(message: MessageContent | undefined): string | undefined;
}
