import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/** The part of the channels that follows the identity. */
export interface IdentityBoundChannels {
  /** Starts the channels of the identity. */
  activate(scope: LocalIdentityScope): Promise<void>;
  /** Resolves when every connection is closed. */
  stopChannelIdentityRuntimes(): Promise<void>;
  invalidateIdentityProjection(): void;
  reconnectEarly(): void;
}

/**
 * Connects the identity's lifecycle, which always runs, with the channels, whose code loads only when one is used.
 * Whichever comes second starts the channels.
 */
export const loadedChannels: {
  activeScope?: LocalIdentityScope;
  current?: IdentityBoundChannels;
} = {};

/** Fires with the id of a channel whose status or settings have changed. */
export const channelChanges = new Emitter<string>();
