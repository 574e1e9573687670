import * as z from 'zod';
import type { SecurityPolicyMode } from '../profile/security-policy.ts';

/** Who decides on what the agent may not do by itself. It holds for all conversations. */
export const permissionModeSchema = z.enum([
  'request_approval',
  'restricted_access',
  'full_access',
  'auto_review',
]);

export type PermissionMode = z.infer<typeof permissionModeSchema>;

export const permissionModeChangeSchema = z.object({ mode: permissionModeSchema });

export interface PermissionModeState {
  /** The mode in force. */
  mode: PermissionMode;
  /** Who has chosen it. "system": the user's choice could not be had any more, or only a better one. */
  source: 'default' | 'user' | 'system';
  /** Switched off for everybody; absent when nothing is. */
  disabledModes?: SecurityPolicyMode[];
  /** This computer cannot offer them (yet). */
  unavailableModes: PermissionMode[];
  /** What the user chose, when that cannot be in force. */
  fallbackFrom?: PermissionMode;
}
