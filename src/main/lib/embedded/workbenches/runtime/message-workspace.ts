import path from 'node:path';
import type { ExecutionWorkspaceContext } from '#shared/chat-session/workspace-context.ts';
import {
  DOVRI_HOST_EXTENSION_MESSAGE_TYPE,
  DOVRI_HOST_EXTENSION_METHODS,
  DOVRI_HOST_WORKSPACE_CONTEXT_SCHEMA,
  isDovriHostExtensionEnvelope,
} from '#shared/embedded-apps/host-extension.ts';
import { CodedError } from '#shared/errors.ts';
import { isPlainRecord } from '#shared/json.ts';

/**
 * Returns the data of a view's message with the folders of its conversation, whatever the view has named. Throws if the view
 * wants a command to run in any other folder.
 */
export function bindMessageWorkspace(
  { type, data }: { type: string; data: unknown },
  context: ExecutionWorkspaceContext | undefined,
): unknown {
  if (!isPlainRecord(data)) return data;
  const roots = context?.roots ?? [];
  const workspace = roots.find(({ kind }) => kind === 'primary')?.path;
  const bound = { ...data, workspace };
  const isEnvelope =
    type === DOVRI_HOST_EXTENSION_MESSAGE_TYPE && isDovriHostExtensionEnvelope(data);
  if (!isEnvelope || data.kind === 'response') return bound;
  const { method, params } = data;
  const { READY, SET_VIEW_STATE, INVOKE_COMMAND } = DOVRI_HOST_EXTENSION_METHODS;
  if (method === READY) return { ...bound, params: { ...params, workspace } };
  if (method === SET_VIEW_STATE && params.schema === DOVRI_HOST_WORKSPACE_CONTEXT_SCHEMA) {
    return { ...bound, params: { ...params, state: context } };
  }
  const { args } = params;
  if (method === INVOKE_COMMAND && isPlainRecord(args) && Object.hasOwn(args, 'workspace')) {
    const { workspace: wanted } = args;
    const isOwn =
      typeof wanted === 'string' &&
      roots.some((root) => path.resolve(root.path) === path.resolve(wanted));
    if (!isOwn) throw new CodedError('IDENTITY_WORKBENCH_WORKSPACE_DENIED');
  }
  return bound;
}
