/**
 * The tools with which the main process controls a connector's worker. Agents never see them. Each answers one JSON
 * object in the text of its result.
 */
export const workerTools = {
  /** `{source, proxyUrl?, noProxy?, reason}` -> `{success, error?}` */
  APPLY_PROXY: 'internal_apply_proxy',
  /** `{oauthConfig, token, downloadsDir}` -> `{success, error?}`. For Microsoft 365, `token` is the auth state. */
  HYDRATE_RUNTIME: 'internal_hydrate_runtime',
  /** `{redirectUri?, scopes?}` -> `{authUrl, state, error?}` */
  START_PKCE: 'internal_start_pkce',
  /** `{code, state, error?, errorDescription?}` -> `{success, account?, error?}` */
  COMPLETE_PKCE: 'internal_complete_pkce',
  CANCEL_PKCE: 'internal_cancel_pkce',
  /** `{forceRefresh?}` -> `{signedIn, account?}` */
  GET_AUTH_STATE: 'internal_get_auth_state',
  /** `{consume}` -> the credentials to store, with `dirty` and `revision` */
  EXPORT_AUTH_SNAPSHOT: 'internal_export_auth_snapshot',
  LOGOUT: 'internal_logout',
  /**
   * `{tool, arguments}` -> `CallDescription`, for the question before a call whose arguments do not say whom it reaches
   * or what it sends or deletes
   */
  DESCRIBE_CALL: 'internal_describe_call',
} as const;

/** What the user is asked to allow. Empty when the arguments say everything. */
export interface CallDescription {
  /** Everybody whom the call tells or gives access. */
  recipients?: string[];
  /** Everybody else who can read what the call writes. It is missing if that could not be found out. */
  readers?: string[];
  /** Identifies the document, list or calendar that is edited. An approval for the task covers only this one. */
  place?: string;
  /** The name of the calendar, unless it is the user's main one. */
  calendar?: string;
  /** Who wrote the message that a draft answers. */
  answered?: string;
  /** The subject, or the names of the items that are sent, shared or deleted. */
  titles?: string[];
  /** The text that is sent. */
  content?: string;
  attachments?: string[];
}

const internalTools = new Set<string>(Object.values(workerTools));

export function isInternalWorkerTool(name: string): boolean {
  return internalTools.has(name);
}

export const googleProviderName = 'builtin_google';
export const microsoft365ProviderName = 'builtin_ms365';

/** The environment variables that name a server on this machine which stands in for a service in tests. */
export const standInVariables = ['NUVIKWORK_GOOGLE_ORIGIN', 'NUVIKWORK_MICROSOFT_ORIGIN'] as const;
