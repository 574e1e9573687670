import * as z from 'zod';
import type { IndustryEdition } from '../industry-editions/records.ts';
import type { ProfileRuntime } from './runtime-schema.ts';

export type PublicationSource = 'user-switch' | 'other';

export interface ModeChange {
  source: PublicationSource;
  previousModeId: string;
}

/** The account's profile as the account service stores it. */
export interface ModeContext {
  tags: Record<string, string>;
  preferences: Record<string, unknown>;
}

/** Describes the industry editions that the identity may choose from. */
export interface IndustryEditionSnapshot {
  industryEditionSelection: {
    options: IndustryEdition[];
    selectedIndustryCode: string | null;
    entryVisible: boolean;
  };
  availableIndustryEditions: IndustryEdition[];
  defaultIndustryCode: string | null;
}

/** Describes the identity, its app mode and its industry edition at one revision. */
export interface ModeSnapshot extends IndustryEditionSnapshot {
  /** Null while nobody is signed in. */
  identityScope: string | null;
  identityEpoch: number;
  appModeId: string;
  modeChange: ModeChange | null;
  snapshotRevision: number;
  modeSelectable: boolean;
  selectableModeIds: string[];
  industrySelectionRevision: number;
  modeContext: ModeContext | null;
}

export interface ProfileOverridePayload {
  version: number;
  /** The part of the account's override that pages may see. */
  override: ProfileRuntime | null;
  snapshot: ModeSnapshot;
}

export const modeSwitchRequestSchema = z.object({
  targetId: z.string().min(1),
  /** The `snapshotRevision` that the page saw last. */
  expectedRevision: z.int().nonnegative(),
});

export type ModeSwitchRequest = z.infer<typeof modeSwitchRequestSchema>;

export type ModeSwitchFailure =
  | 'not-selectable'
  | 'stale-revision'
  | 'unknown-mode'
  | 'persist-failed';

export type ModeSwitchResult =
  | { ok: true; snapshotRevision: number; appModeId: string }
  | { ok: false; reason: ModeSwitchFailure; currentRevision: number };

export const modePreferencesRequestSchema = z.object({
  preferences: z.record(z.string(), z.unknown()),
});

export type ModePreferencesRequest = z.infer<typeof modePreferencesRequestSchema>;

export type ModePreferencesResult =
  | { ok: true }
  | { ok: false; reason: 'not-selectable' | 'persist-failed' };

/** The requests of pages about the override and the app mode, by channel. */
export interface ProfileOverrideRequests {
  'profile-override:get-current': () => ProfileOverridePayload;
  'profile-override:switch-mode': (request: ModeSwitchRequest) => ModeSwitchResult;
  'profile-override:update-mode-preferences': (
    request: ModePreferencesRequest,
  ) => ModePreferencesResult;
  'profile-override:refresh-mode-context': () => ModeContext | null;
}
