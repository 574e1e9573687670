import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';

/** A message as the history has it. Its place in it is not known while it is being written. */
export type ShownMessage = Omit<StoredMessage, 'sequence'>;
