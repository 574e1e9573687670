import type {
  McpUiAppCapabilities,
  McpUiHostCapabilities,
} from '@modelcontextprotocol/ext-apps/app-bridge';
import { RPC_SERVER_ERROR, RpcError } from '#shared/embedded-apps/errors.ts';
import {
  ADD_ATTACHMENT_METHOD,
  INPUT_EXTENSION,
  PREFILL_METHOD,
} from '#shared/embedded-apps/protocol.ts';
import { isRecord } from '#shared/json.ts';
import type { ConnectionRole } from './connection-state.ts';

export interface HostCapabilities extends McpUiHostCapabilities {
  /** What an application may do with the message box. */
  input?: { prefill?: object; addAttachment?: object };
}

export type AppCapabilities = McpUiAppCapabilities;
export type AnyCapabilities = HostCapabilities & AppCapabilities;

/** The standard protocol has no place for `input`, so it travels as an extension. */
export function toWireCapabilities({ input, ...capabilities }: HostCapabilities) {
  if (!input) return capabilities;
  const experimental = { ...capabilities.experimental, [INPUT_EXTENSION]: input };
  return { ...capabilities, experimental };
}

export function fromWireCapabilities(capabilities: McpUiHostCapabilities): HostCapabilities {
  const input: unknown = capabilities.experimental?.[INPUT_EXTENSION];
  return isRecord(input) ? { ...capabilities, input } : capabilities;
}

type Requirement = (capabilities: AnyCapabilities) => unknown;

/** What each end must have declared to serve a method. Methods that are missing here need no capability. */
const requirements: Record<ConnectionRole, Readonly<Record<string, Requirement>>> = {
  host: {
    'ui/message': ({ message }) => message,
    'ui/update-model-context': ({ updateModelContext }) => updateModelContext,
    [PREFILL_METHOD]: ({ input }) => input?.prefill,
    [ADD_ATTACHMENT_METHOD]: ({ input }) => input?.addAttachment,
    'ui/open-link': ({ openLinks }) => openLinks,
    'ui/download-file': ({ downloadFile }) => downloadFile,
    'ui/set-view-state': ({ viewState }) => viewState,
    'sampling/createMessage': ({ sampling }) => sampling,
    'tools/list': ({ serverTools }) => serverTools,
    'tools/call': ({ serverTools }) => serverTools,
    'resources/list': ({ serverResources }) => serverResources,
    'resources/templates/list': ({ serverResources }) => serverResources,
    'resources/read': ({ serverResources }) => serverResources,
  },
  app: {
    'tools/list': ({ tools }) => tools,
    'tools/call': ({ tools }) => tools,
  },
};

/** A host that declares one of these capabilities must serve its method from the start. */
export const promisedHostMethods = [
  'ui/message',
  'ui/update-model-context',
  PREFILL_METHOD,
  ADD_ATTACHMENT_METHOD,
] as const;

export function isDeclared(
  role: ConnectionRole,
  capabilities: AnyCapabilities,
  method: string,
): boolean {
  const methods = requirements[role];
  return !Object.hasOwn(methods, method) || methods[method]!(capabilities) !== undefined;
}

/** Throws unless the end with these capabilities serves the method. */
export function assertDeclared(
  role: ConnectionRole,
  capabilities: AnyCapabilities,
  method: string,
): void {
  if (isDeclared(role, capabilities, method)) return;
  throw new RpcError(RPC_SERVER_ERROR, 'The method is not among the declared capabilities');
}
