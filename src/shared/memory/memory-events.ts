import type { LocalIdentityScope } from '../identity.ts';

/** Sent after the agent or the user has changed memory files. */
export interface MemoryChanged {
  /** The conversation in which it happened, or an empty string. */
  subChatId: string;
  files: { displayName: string }[];
}

/** Sent after something was added to the journal of memory activity. */
export interface AwarenessActivityCommitted {
  type: string;
}

/** Sent after a review has suggested skills. */
export interface SkillSuggested {
  subChatId: string;
}

export interface MemoryWindowEvents {
  'memory:changed': MemoryChanged & { identityScope: LocalIdentityScope };
  'memory:activity-committed': AwarenessActivityCommitted & { identityScope: LocalIdentityScope };
  'skill-evolution:suggested': SkillSuggested & { identityScope: LocalIdentityScope };
}

/** Maps the listener methods of `desktopApi` to their channels. */
export const memoryWindowEventMembers = {
  onMemoryChanged: 'memory:changed',
  onAwarenessActivityCommitted: 'memory:activity-committed',
  onSkillSuggested: 'skill-evolution:suggested',
} as const satisfies Record<string, keyof MemoryWindowEvents>;
