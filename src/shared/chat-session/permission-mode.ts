import * as z from 'zod';
import type { SecurityPolicyMode } from '../profile/security-policy.ts';

/** Says who decides on actions that the agent may not take by itself. It applies to all conversations. */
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
  /** Says who chose the mode. "system" means that the application replaced the user's choice. */
  source: 'default' | 'user' | 'system';
  /** The modes that the organisation has disabled, if any. */
  disabledModes?: SecurityPolicyMode[];
  /** The modes that this computer cannot offer. */
  unavailableModes: PermissionMode[];
  /** The user's choice, if it is unavailable and another mode is in force. */
  fallbackFrom?: PermissionMode;
}
