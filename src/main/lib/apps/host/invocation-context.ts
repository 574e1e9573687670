import path from 'node:path';
import { isInTrash } from '#main/lib/data/chats/chat-records.ts';
import { resolveChatFileContextBySubChatId } from '#main/lib/data/chats/file-context.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import type { WorkerIdentity } from '#platform/app-runtime/protocol.ts';
import { isBoundedIdentifier } from '#shared/apps/descriptors/identifiers.ts';
import type { ChatWorkspace, MainSessionReference } from '#shared/apps/descriptors/host-records.ts';
import type { RuntimeEntityIdentity } from '#shared/apps/descriptors/runtime-entities.ts';
import {
  AgentCapabilityError,
  AppRuntimeError,
  isSameSession,
  readExactRecord,
  type SessionReference,
} from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { isDisplayText } from '#shared/apps/structure.ts';
import { isRecord } from '#shared/json.ts';
import type { CapabilityContext } from '../runtime/app-runtime.ts';

const maxSessionIdLength = 256;

type AssertCurrent = () => void;

/** Which conversation belongs to which session of an application. */
export interface SessionHostBindings {
  findByChat: (subChatId: string) => SessionReference | undefined;
  findById: (
    sessionId: string,
  ) => { readonly session: SessionReference; readonly subChatId: string } | undefined;
}

interface InvocationRequest {
  readonly chat?: { readonly id: string };
  readonly agentSessionParentChatId?: string;
  readonly session?: SessionReference;
  readonly assertCurrent?: AssertCurrent;
}

/** For which session application code has called the host. `assertCurrent` throws once that is no longer true. */
export type HostInvocationContext<Request extends InvocationRequest = InvocationRequest> = Readonly<
  Omit<Request, keyof InvocationRequest>
> & {
  readonly session?: SessionReference;
  readonly parentSession?: SessionReference;
  readonly assertCurrent: AssertCurrent;
};

export function resolveHostInvocationContext<Request extends InvocationRequest>(
  request: Request,
  bindings: SessionHostBindings,
): HostInvocationContext<Request> {
  const { chat, agentSessionParentChatId: parentId, session: given, ...caller } = request;
  const { assertCurrent: assertCaller, ...facts } = caller;
  const session = toReference(given ?? (chat && bindings.findByChat(chat.id)));
  const parentSession = toReference(
    parentId === undefined ? undefined : bindings.findByChat(parentId),
  );
  if (parentId !== undefined && !parentSession) throw sessionChanged();

  const assertCurrent = (): void => {
    assertCaller?.();
    if (session?.kind === 'native' && !chat) {
      const message = 'Native Session requires a Host invocation context';
      throw new AgentCapabilityError('NO_ACTIVE_APP_CONTEXT', message);
    }
    if (chat && given?.kind === 'agentDock') {
      const bound = bindings.findById(given.sessionId);
      const isSame = bound && isSameSession(bound.session, given) && bound.subChatId === chat.id;
      if (!isSame) throw sessionChanged();
    } else if (chat && !isSameOrNone(bindings.findByChat(chat.id), session)) {
      throw sessionChanged();
    }
    if (parentId !== undefined && !isSameOrNone(bindings.findByChat(parentId), parentSession)) {
      throw sessionChanged();
    }
  };
  assertCurrent();
  return Object.freeze({
    ...facts,
    ...(session && { session }),
    ...(parentSession && { parentSession }),
    assertCurrent,
  }) as HostInvocationContext<Request>;
}

function toReference(session: SessionReference | undefined): SessionReference | undefined {
  return session && Object.freeze({ kind: session.kind, sessionId: session.sessionId });
}

function isSameOrNone(a: SessionReference | undefined, b: SessionReference | undefined): boolean {
  return a && b ? isSameSession(a, b) : a === b;
}

function sessionChanged(): AgentCapabilityError {
  const message = 'The session of the call has changed';
  return new AgentCapabilityError('CAPABILITY_REVOKED', message);
}

export type SessionWorkspace = Omit<ChatWorkspace, 'chat'>;

interface SessionAccess {
  /** Runs the work within the session. Throws if the caller may not use it. */
  withSession: <Result>(
    sessionId: string,
    context: HostInvocationContext,
    work: (subChatId: string) => Result,
  ) => Promise<Result | null>;
}

/** Returns the folders of a session that application code has asked for. */
export async function readSessionWorkspace(
  input: unknown,
  context: HostInvocationContext,
  { withSession }: SessionAccess,
): Promise<SessionWorkspace> {
  const sessionId = readExactRecord(input, ['sessionId'])?.sessionId;
  if (!isDisplayText(sessionId, maxSessionIdLength)) {
    const message = 'Session workspace requires a Session ID';
    throw new AgentCapabilityError('INVALID_REQUEST', message);
  }
  const workspace = await withSession(sessionId, context, getChatWorkspace);
  if (workspace) return workspace;
  const message = 'Session workspace is not available';
  throw new AgentCapabilityError('NO_ACTIVE_APP_CONTEXT', message);
}

/** Returns the folders of a conversation, or null if it was deleted or has no working folder. */
export function getChatWorkspace(subChatId: string): SessionWorkspace | null {
  const context = resolveChatFileContextBySubChatId(subChatId);
  if (!context?.worktreePath || isInTrash(subChatId)) return null;
  const uploadsDirectory = chatWorkspaces.getChatUploadsDirectoryById(context.chatId);
  return {
    workingDirectory: context.worktreePath,
    managedDirectory: path.dirname(uploadsDirectory),
    uploadsDirectory,
    outputDirectory: context.outputDirectory,
    additionalDirectories: context.additionalDirectories,
  };
}

/** Returns the part of an application that calls the host. Throws if its worker cannot run that part. */
export function assertSdkCallerEntity({
  identity,
  runtimeEntity: entity,
}: Pick<CapabilityContext, 'identity' | 'runtimeEntity'>): RuntimeEntityIdentity {
  if (!entity) {
    throw new Error('UVT SDK capability requires a logical Main or Service runtime entity');
  }
  if (identity.role === (entity.kind === 'service' ? 'service' : 'app')) return entity;
  throw new Error('UVT SDK capability runtime entity does not match the Worker role');
}

/** Says which code has registered an agent. */
export interface AgentRegistrationOrigin {
  readonly worker: WorkerIdentity;
  readonly runtimeOrigin: AppScope & {
    readonly packageOperationId: string;
    readonly runtimeEntity: RuntimeEntityIdentity;
  };
}

export function createAgentRegistrationOrigin(
  {
    environment,
    identity,
    runtimeEntity,
    assertCurrent,
  }: Pick<CapabilityContext, 'identity' | 'runtimeEntity'> & {
    readonly environment: 'main' | 'service' | 'ui';
    readonly assertCurrent: AssertCurrent;
  },
  packageOperationId: string,
): AgentRegistrationOrigin {
  assertCurrent();
  const role = environment === 'main' ? 'app' : environment;
  if (runtimeEntity?.kind !== environment || identity.role !== role) {
    throw new Error('Agent registration requires a matching Main or Service runtime entity');
  }
  const { appId, installationId } = identity;
  return Object.freeze({
    worker: Object.freeze({ ...identity }),
    runtimeOrigin: Object.freeze({ appId, installationId, packageOperationId, runtimeEntity }),
  });
}

/** Resolves the application that a task is bound to. */
export interface DeskBindingResolver {
  /** Returns the active binding of the conversation's task. */
  findActiveBinding: (subChatId: string) => { readonly chatId: string } | undefined;
  resolveExecution: (binding: { readonly chatId: string }) => Promise<AppScope>;
  findSession: (chatId: string) => SessionReference | undefined;
}

interface TrustedCaller {
  readonly chat?: { readonly id: string };
  readonly session?: SessionReference;
  readonly viewOrigin?: unknown;
}

/** Returns the session of a caller that is known only by its conversation, or undefined for any other caller. */
export async function resolveTrustedDeskSession(
  scope: AppScope,
  { chat, session, viewOrigin }: TrustedCaller,
  resolver: DeskBindingResolver,
): Promise<SessionReference | undefined> {
  if (!chat || session || viewOrigin !== undefined) return undefined;
  const binding = resolver.findActiveBinding(chat.id);
  if (!binding) throw forbidden('The trusted Chat is not an active Desk Component binding');
  let execution: AppScope;
  try {
    execution = await resolver.resolveExecution(binding);
  } catch (error) {
    throw forbidden('The trusted Desk Component binding is unavailable', error);
  }
  if (execution.appId !== scope.appId || execution.installationId !== scope.installationId) {
    throw forbidden('The trusted Desk Component binding does not belong to this installation');
  }
  const parent = toReference(resolver.findSession(binding.chatId));
  if (parent) return parent;
  throw forbidden('The trusted Desk Session parent is unavailable');
}

interface ChatRevision {
  readonly id: string;
  readonly revision: number;
}

/** The application that a session belongs to, by the kind of the session. */
export interface SessionOwnership {
  readonly kind: SessionReference['kind'];
  /** The owner of a session of its own agent. */
  readonly dockAppId?: string;
  /** The application that has created a desk session. */
  readonly creatorAppId?: string;
}

/** Throws unless the view is still bound to the conversation that it was opened for. */
export function assertLegacyChatBinding(
  caller: { readonly chat?: ChatRevision; readonly session?: SessionReference },
  chat: ChatRevision,
  appId: string,
  {
    isRouteCurrent,
    findSession,
  }: {
    readonly isRouteCurrent: () => boolean;
    readonly findSession: (sessionId: string) => SessionOwnership | undefined;
  },
): void {
  const { session } = caller;
  const owned = session && isRouteCurrent() ? findSession(session.sessionId) : undefined;
  const owners = { agentDock: owned?.dockAppId, desk: owned?.creatorAppId, native: undefined };
  const isBound =
    owned !== undefined &&
    owned.kind === session?.kind &&
    owners[owned.kind] === appId &&
    caller.chat?.id === chat.id &&
    caller.chat.revision === chat.revision;
  if (!isBound) throw forbidden('Legacy Chat binding changed');
}

/** Returns the conversation that a view says it works beside, and the revision of that statement. */
export function parseMainSessionRef({ mainSession }: { readonly mainSession?: unknown }): {
  readonly revision: number;
  readonly ref?: ChatRevision;
} {
  if (mainSession === undefined) return { revision: 0 };
  const { revision, state, current } = isRecord(mainSession) ? mainSession : {};
  if (!isRevision(revision)) throw invalidMessage('NKAPP main session revision is invalid');
  if (state === 'unbound') return { revision };
  if (state !== 'bound') throw invalidMessage('NKAPP main session state is invalid');
  const { id, revision: boundRevision } = isRecord(current) ? current : {};
  if (!isBoundedIdentifier(id)) throw invalidMessage('NKAPP main session id');
  if (!isRevision(boundRevision) || boundRevision !== revision) {
    throw invalidMessage('NKAPP main session ref revision is invalid');
  }
  return { revision, ref: { id, revision } };
}

function isRevision(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

interface CallerMetadata {
  readonly callPath?: string;
  readonly subChatId?: string;
  readonly isLocalMcpApp?: boolean;
}

/** Says who calls a tool of an application: an agent, or a page that shows a tool's result. */
export interface McpCallerContext {
  readonly source: 'host' | 'agent-tool';
  readonly mainSession?: MainSessionReference;
}

export function assertLocalMcpAppTrust(
  { callPath, subChatId, isLocalMcpApp }: CallerMetadata,
  readTrustedSession: (subChatId: string) => Partial<MainSessionReference> | undefined,
  isTrusted: boolean,
): McpCallerContext {
  const session = isTrusted && subChatId ? readTrustedSession(subChatId) : undefined;
  if (isLocalMcpApp && !session) {
    throw new Error('Local MCP App requires a current trusted App Session');
  }
  const source = callPath === 'mcp_app' ? 'host' : 'agent-tool';
  if (!session || !subChatId) return { source };
  const { id = subChatId, revision = 0, workspaceId } = session;
  const mainSession = { id, revision, ...(workspaceId !== undefined && { workspaceId }) };
  return { source, mainSession };
}

interface A2uiMetadata extends CallerMetadata {
  readonly a2ui?: {
    readonly appId: string;
    readonly installationId: string;
    readonly packageRevision?: string;
  };
}

/** Throws unless an A2UI call comes from a surface that the host shows now, in a task of this application. */
export function assertA2uiTrust(
  { callPath, subChatId, a2ui }: A2uiMetadata,
  {
    scope,
    packageRevision,
    findChatBinding,
  }: {
    readonly scope: AppScope;
    readonly packageRevision?: string;
    readonly findChatBinding: (
      subChatId: string,
    ) => { readonly assertCurrent: AssertCurrent } | undefined;
  },
): void {
  const isPresented =
    callPath === 'mcp_app' &&
    a2ui?.installationId === scope.installationId &&
    (packageRevision === undefined || a2ui.packageRevision === packageRevision);
  if (!isPresented || !subChatId) {
    throw new Error('A2UI requires a current trusted Host presentation');
  }
  const binding = findChatBinding(subChatId);
  if (!binding || a2ui.appId !== scope.appId) {
    throw new Error('A2UI requires a current Chat binding');
  }
  binding.assertCurrent();
}

function forbidden(message: string, cause?: unknown): AppRuntimeError {
  return new AppRuntimeError('ROUTE_FORBIDDEN', message, { cause });
}

function invalidMessage(message: string): AppRuntimeError {
  return new AppRuntimeError('INVALID_MESSAGE', message);
}
