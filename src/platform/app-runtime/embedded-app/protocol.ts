/** What an embedded application's configuration can grant its native part. */
export const EMBEDDED_APP_ALL_PERMISSIONS = [
  'host-event',
  'storage',
  'shell.openExternal',
  'secrets',
  'http.fetch',
] as const;

export type NativePermission = (typeof EMBEDDED_APP_ALL_PERMISSIONS)[number];

/** Starts the native part. The stores are absent if it may not use them. */
export interface NativeActivation {
  embeddedAppId: string;
  permissions: readonly NativePermission[];
  storage?: Record<string, unknown>;
  secrets?: Record<string, string>;
  /** The module gets the script runtime's own facilities too. It stays confined. */
  isTrusted: boolean;
}

/** Calls a handler that the native part has registered. */
export interface NativeCall {
  name: string;
  params: unknown;
}
