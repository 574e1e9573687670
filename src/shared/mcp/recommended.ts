import * as z from 'zod';

export type BrowserType = 'chrome' | 'chromium' | 'edge' | 'skorv' | 'harmony';

/** The browser that the browser connector should use. */
export interface RecommendedBrowser {
  type: BrowserType;
  name: string;
  installed: true;
  isDefault: boolean;
}

/** The parts of Microsoft 365, each with an application of its own. */
export const microsoftConnectorIds = [
  'ms_mail',
  'ms_calendar',
  'ms_contacts',
  'ms_todo',
  'ms_notes',
  'ms_files',
  'ms_sharepoint',
  'ms_shared_mailbox',
  'ms_teams',
  'ms_directory',
  'ms_search',
] as const;

export type MicrosoftConnectorId = (typeof microsoftConnectorIds)[number];

export const permissionKindSchema = z.enum([
  'fullDiskAccess',
  'screenCapture',
  'accessibility',
  'automation',
  'notification',
  'location',
  'microphone',
]);

export type PermissionKind = z.infer<typeof permissionKindSchema>;

/** The permissions that the settings list, in this order. */
export const listedPermissions = [
  'microphone',
  'screenCapture',
  'accessibility',
] as const satisfies PermissionKind[];

type LocalizedText = Record<string, string>;

/** The state of a group of connectors that the application brings itself. */
export interface BuiltinConnectorState {
  id: 'apple' | 'ms365';
  enabled: boolean;
  authState: 'authenticated' | 'unauthenticated' | 'expired' | 'none';
  capabilities: { id: string; displayName: LocalizedText; enabled: boolean }[];
}
