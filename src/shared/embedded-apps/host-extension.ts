import { isRecord } from '../json.ts';

/** The type of the messages with which a workbench's page and the host exchange the envelopes below. */
export const DOVRI_HOST_EXTENSION_MESSAGE_TYPE = 'nuvikwork/host-extension';
export const DOVRI_HOST_EXTENSION_NAMESPACE = 'nuvikwork/workbench-host';
export const DOVRI_HOST_EXTENSION_VERSION = 1;

export const DOVRI_HOST_EXTENSION_METHODS = {
  READY: 'ready',
  SET_VIEW_STATE: 'setViewState',
  INVOKE_COMMAND: 'invokeCommand',
} as const;

/** What the host asks of a page with `INVOKE_COMMAND`. */
export const DOVRI_HOST_COMMANDS = {
  /** The sign-in of the sites in the page's frames has changed. */
  AUTH_SESSION_CHANGED: 'authSessionChanged',
} as const;

/** Names a view state that holds the folders of the conversation. */
export const DOVRI_HOST_WORKSPACE_CONTEXT_SCHEMA = 'nuvikwork/workspace-context/v1';

interface EnvelopeBase {
  namespace: typeof DOVRI_HOST_EXTENSION_NAMESPACE;
  version: typeof DOVRI_HOST_EXTENSION_VERSION;
}

type Call = { method: string; params: Record<string, unknown> };

export type DovriHostExtensionEnvelope = EnvelopeBase &
  (
    | ({ kind: 'notification' } & Call)
    | ({ kind: 'request'; requestId: string } & Call)
    | {
        kind: 'response';
        requestId: string;
        result?: Record<string, unknown> | null;
        error?: { code: string; message: string };
      }
  );

/** Returns whether a value is a complete envelope. */
export function isDovriHostExtensionEnvelope(value: unknown): value is DovriHostExtensionEnvelope {
  if (!isRecord(value)) return false;
  const { namespace, version, kind, requestId, method, params, result, error } = value;
  if (namespace !== DOVRI_HOST_EXTENSION_NAMESPACE || version !== DOVRI_HOST_EXTENSION_VERSION) {
    return false;
  }
  if (kind === 'response') {
    const hasResult = result === undefined || result === null || isRecord(result);
    const hasError =
      error === undefined ||
      (isRecord(error) && typeof error.code === 'string' && typeof error.message === 'string');
    return typeof requestId === 'string' && hasResult && hasError;
  }
  const isCall = typeof method === 'string' && isRecord(params);
  return (
    isCall && (kind === 'notification' || (kind === 'request' && typeof requestId === 'string'))
  );
}
