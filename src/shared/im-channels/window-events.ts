import type { LocalIdentityScope } from '../identity.ts';

/** Sent when a chat of a channel was bound to a task or, with null, is no longer bound. */
export interface ImBindingChanged {
  imChatId: string;
  boundToChatId: string | null;
  boundToChatName: string | null;
}

/** Sent when a chat of a channel has taken the new name of its conversation. */
export interface ImChatRenamed {
  chatId: string;
}

/** Sent when somebody has started a new conversation in a chat of a channel. */
export interface ImSessionCreated {
  chatId: string;
  subChatId: string;
  chatName: string;
  source: 'im';
  channelId: string;
}

/** The payloads of the channels' events, by event. */
export interface ImChannelWindowPayloads {
  'im-channels:binding-changed': ImBindingChanged;
  'im-channels:chat-renamed': ImChatRenamed;
  'im-channels:session-created': ImSessionCreated;
  /** Senders or groups have asked to be paired, or were answered. */
  'im-channels:pending-pairing-updated': Record<never, never>;
}

export type ImChannelWindowEvents = {
  [Event in keyof ImChannelWindowPayloads]: ImChannelWindowPayloads[Event] & {
    identityScope: LocalIdentityScope;
  };
};

/** Maps the listener methods of `desktopApi` to their events. */
export const imChannelWindowEventMembers = {
  onImBindingChanged: 'im-channels:binding-changed',
  onImChatRenamed: 'im-channels:chat-renamed',
  onImSessionCreated: 'im-channels:session-created',
  onPendingPairingUpdated: 'im-channels:pending-pairing-updated',
} as const satisfies Record<string, keyof ImChannelWindowEvents>;
