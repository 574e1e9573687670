import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';

/** A stored message without its sequence number, which is unknown while it streams. */
export type ShownMessage = Omit<StoredMessage, 'sequence'>;
