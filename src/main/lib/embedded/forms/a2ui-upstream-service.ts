import type { CallToolResult } from '@modelcontextprotocol/client';
import type { FormOwner } from '#main/lib/apps/views/a2ui-owners.ts';
import type { McpAppPresentationFact } from '#main/lib/mcp/apps/presentation-fact.ts';
import { type McpToolMeta, resolveMcpToolMeta } from '#main/lib/mcp/apps/tool-names.ts';
import { toToolResult } from '#main/lib/mcp/apps/tool-result.ts';
import type { PoolClient } from '#main/lib/mcp/servers/pool-client.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import {
  type FormAction,
  type FormDraft,
  type FormJournal,
  type FormOperation,
  readFormUri,
  type ShownForm,
} from '#shared/embedded-apps/forms.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';
import {
  applyA2uiMessages,
  FORM_PROTOCOL_VERSION,
  isValidDraftPath,
  mergeDrafts,
  readA2uiContent,
} from './form-messages.ts';
import {
  applyResult,
  assertSettled,
  type Binding,
  hasStatus,
  withOperation,
} from './form-operations.ts';
import { FormResources, joinKey } from './form-resources.ts';
import { emptyState, type FormKey, readStoredForm, writeStoredForm } from './form-store.ts';

const schemaVersion = 1;
const maxDraftCharacters = 256_000;

/** A tool call whose result names a form. */
interface ToolCall extends FormKey {
  /** The name under which the agent has called the tool. */
  readonly adaptorToolName: string;
}

interface CallOfServer extends ToolCall {
  readonly serverName: string;
}

export interface FormCall extends CallOfServer {
  readonly resourceUri: string;
}

interface AssertedOwner {
  readonly fact: McpAppPresentationFact;
  readonly tool: McpToolMeta;
  readonly owner: FormOwner;
}

export interface FormToolCall {
  readonly subChatId: string;
  readonly serverName: string;
  readonly name: string;
  readonly input: Record<string, unknown>;
  /** Sent as the call's `_meta`. */
  readonly meta?: Record<string, unknown>;
  /** Throws if the application may no longer be called for the conversation. */
  readonly assertCurrent: () => void;
}

interface Deps {
  resolveOwner: (subChatId: string, serverName: string | undefined) => FormOwner | null;
  readFact: (subChatId: string, toolCallId: string) => McpAppPresentationFact | null;
  /** Returns the id of the streaming answer if it holds the tool call. */
  findLiveMessageId: (key: FormKey) => string | undefined;
  getClients: () => readonly PoolClient[];
  callTool: (call: FormToolCall) => Promise<CallToolResult>;
}

interface Preparation extends FormKey {
  readonly identity: string;
  readonly serverName: string;
  readonly stop: AbortController;
  readonly result: Promise<FormJournal>;
}

/** Shows the forms that applications answer tool calls with, and keeps what the user enters. */
export class A2uiUpstreamService {
  readonly #deps: Deps;
  readonly #bindings = new Map<string, Binding>();
  readonly #preparations = new Map<string, Preparation>();
  readonly #queue = new KeyedMutex();
  readonly #resources = new FormResources();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns null if the result names no form of an application that belongs to the conversation. */
  async preparePresentationForToolOutput({
    output,
    ...call
  }: ToolCall & { readonly output: unknown }): Promise<FormJournal | null> {
    const resourceUri = readFormUri(output);
    if (resourceUri === undefined) return null;
    const { upstreamName } = resolveMcpToolMeta(call.adaptorToolName, this.#deps.getClients());
    if (!upstreamName || !this.#deps.resolveOwner(call.subChatId, upstreamName)) return null;
    return this.preparePresentation({ ...call, serverName: upstreamName, resourceUri });
  }

  /** Concurrent calls for one tool call share one result. */
  async preparePresentation(call: FormCall): Promise<FormJournal> {
    const { subChatId, toolCallId, serverName, resourceUri } = call;
    const asserted = this.assertOwner(call);
    const key = keyOf(call);
    const { adaptorToolName } = asserted.tool;
    const parts = [subChatId, toolCallId, adaptorToolName, serverName, resourceUri];
    const identity = JSON.stringify(parts);
    const running = this.#preparations.get(key);
    if (running) {
      if (running.identity === identity) return running.result;
      throw new Error('A2UI presentation owner does not match pending preparation');
    }
    const stop = new AbortController();
    const result = this.#prepare(call, asserted, stop.signal).finally(() => {
      if (this.#preparations.get(key)?.stop === stop) this.#preparations.delete(key);
    });
    this.#preparations.set(key, { subChatId, toolCallId, identity, serverName, stop, result });
    return result;
  }

  /** Returns null if the tool call has no form, or no longer exists. */
  async getPresentationJournal(subChatId: string, toolCallId: string): Promise<ShownForm | null> {
    const key = { subChatId, toolCallId };
    if (!this.#deps.readFact(subChatId, toolCallId)) return null;
    const form = this.#bindings.get(keyOf(key)) ?? readStoredForm(key);
    if (!form) return null;
    const { journal, state } = form;
    const interaction = await this.#readInteraction(journal);
    return { ...journal, presentationState: state, interaction };
  }

  /** Stores what the user has entered. Throws if somebody else has changed the drafts since `expectedRevision`. */
  async saveDraft({
    expectedRevision,
    patches,
    ...call
  }: FormCall & {
    readonly expectedRevision: number;
    readonly patches: readonly FormDraft[];
  }): Promise<{ revision: number }> {
    return this.#queue.run(keyOf(call), async () => {
      const { binding } = await this.#open(call);
      const { state, surfaces } = binding;
      if (state.draftRevision !== expectedRevision) throw new Error('A2UI draft revision conflict');
      assertSettled(state);
      const isValid = ({ surfaceId, path }: FormDraft): boolean =>
        surfaces.has(surfaceId) && isValidDraftPath(path);
      if (!patches.every(isValid)) throw new Error('A2UI draft path is invalid');
      if (JSON.stringify(patches).length > maxDraftCharacters) {
        throw new Error('A2UI draft is too large');
      }
      const revision = state.draftRevision + 1;
      const drafts = mergeDrafts(state.drafts, patches);
      this.#store({ ...binding, state: { ...state, draftRevision: revision, drafts } });
      return { revision };
    });
  }

  /**
   * Has the application carry out what a button says, once for each request. The answer may change the form. What the
   * user has entered then belongs to it.
   */
  async callAction({
    action,
    ...call
  }: FormCall & { readonly action: FormAction }): Promise<FormOperation> {
    const { requestId, surfaceId, sourceComponentId, name, context, dataModel } = action;
    const key = keyOf(call);
    const started = await this.#queue.run(key, async () => {
      const { binding, owner } = await this.#open(call);
      const known = binding.state.operations.find((operation) => operation.requestId === requestId);
      if (known) return { known };
      assertSettled(binding.state);
      if (!binding.surfaces.get(surfaceId)?.has(sourceComponentId)) {
        throw new Error('A2UI action has no owned component');
      }
      const pending = this.#store(withOperation(binding, { requestId, status: 'pending' }));
      return { owner, pending };
    });
    if (started.known) return started.known;
    const { subChatId, serverName } = call;
    const { assertCurrent } = started.owner;
    const meta = dataModel && { a2uiClientDataModel: dataModel };
    const result = await this.#deps
      .callTool({ subChatId, serverName, name, input: { ...context }, meta, assertCurrent })
      .catch((error: unknown) => ({ isError: true, content: [toText(errorMessage(error))] }));
    return this.#queue.run(key, () => {
      // The application may have been updated meanwhile, which opens the form anew.
      const binding = this.#bindings.get(key) ?? started.pending;
      const { next, ...outcome } = applyResult(binding, result);
      const operation = { requestId, ...outcome };
      this.#store(withOperation(next, operation));
      return operation;
    });
  }

  /** Returns null for an unknown request. */
  async getActionOperation({
    requestId,
    ...call
  }: CallOfServer & { readonly requestId: string }): Promise<FormOperation | null> {
    const { owner } = this.assertOwner(call);
    await owner.assertSessionActive();
    owner.assertCurrent();
    const state = (this.#bindings.get(keyOf(call)) ?? readStoredForm(call))?.state;
    return state?.operations.find((operation) => operation.requestId === requestId) ?? null;
  }

  /** Records that the user has found out what became of the actions whose answers were lost. */
  async verifyActions(call: FormCall): Promise<void> {
    await this.#queue.run(keyOf(call), async () => {
      const { binding } = await this.#open(call);
      const operations = binding.state.operations.map((operation) =>
        operation.status === 'unknown' ? { ...operation, status: 'verified' as const } : operation,
      );
      this.#store({ ...binding, state: { ...binding.state, operations } });
    });
  }

  /** Releases the forms of a conversation whose turn has ended. They are read from the database when they are used. */
  persistSession({ subChatId }: { readonly subChatId: string }): void {
    for (const [key, { journal, state }] of this.#bindings) {
      const isIdle = !this.#queue.isBusy(key) && !hasStatus(state, 'pending');
      if (journal.subChatId === subChatId && isIdle) this.dispose(subChatId, journal.toolCallId);
    }
  }

  dispose(subChatId: string, toolCallId: string): void {
    const key = keyOf({ subChatId, toolCallId });
    this.#bindings.delete(key);
    this.#preparations.get(key)?.stop.abort(bindingUnavailable());
    this.#preparations.delete(key);
  }

  /** Releases everything that belongs to an application that has stopped or changed. */
  disposeServer({ serverName }: { readonly serverName: string }): void {
    const journals = Array.from(this.#bindings.values(), ({ journal }) => journal);
    for (const form of [...journals, ...this.#preparations.values()]) {
      if (form.serverName === serverName) this.dispose(form.subChatId, form.toolCallId);
    }
    this.#resources.forgetServer(serverName);
  }

  /** Throws unless the stored tool call is the given one and its application belongs to the conversation. */
  assertOwner(
    { subChatId, toolCallId, adaptorToolName, serverName }: CallOfServer,
    requireLive = false,
  ): AssertedOwner {
    const owner = this.#deps.resolveOwner(subChatId, serverName);
    if (!owner) throw new Error('A2UI requires the owning NKAPP Chat');
    const fact = this.#deps.readFact(subChatId, toolCallId);
    if (!fact) throw new Error('A2UI presentation owner is unavailable');
    if (requireLive && !fact.live) throw new Error('Historical A2UI surfaces are read-only');
    const clients = this.#deps.getClients();
    const tool = resolveMcpToolMeta(adaptorToolName, clients);
    const isSame = listNames(fact.part).some((name) => {
      if (name === adaptorToolName) return true;
      const stored = resolveMcpToolMeta(name, clients);
      return (
        stored.adaptorToolName !== undefined &&
        stored.adaptorToolName === tool.adaptorToolName &&
        stored.upstreamName === tool.upstreamName
      );
    });
    if (!isSame) throw new Error('A2UI tool identity does not match the stored tool call');
    if (tool.upstreamName !== serverName) {
      throw new Error('A2UI server identity does not match the stored tool call');
    }
    return { fact, tool, owner };
  }

  async #prepare(
    call: FormCall,
    { owner, fact }: AssertedOwner,
    signal: AbortSignal,
  ): Promise<FormJournal> {
    const { subChatId, toolCallId, serverName, resourceUri } = call;
    const { identity: appOwner } = owner;
    const live = this.#bindings.get(keyOf(call));
    const known = live ?? readStoredForm(call);
    if (known) {
      if (known.journal.appOwner.appId !== appOwner.appId) throw new Error('INCOMPATIBLE');
      const journal = { ...known.journal, serverName, appOwner: { ...appOwner } };
      const surfaces = live?.surfaces ?? applyA2uiMessages(new Map(), journal.presentationMessages);
      this.#bindings.set(keyOf(call), { journal, state: known.state, surfaces });
      return journal;
    }
    const resource = await this.#resources.read(owner, serverName, resourceUri, signal);
    signal.throwIfAborted();
    owner.assertCurrent();
    const { content } = isToolPart(fact.part) ? toToolResult(fact.part) : { content: [] };
    const presentationMessages = [...resource, ...readA2uiContent(content)];
    const { displayName: appName } = owner.owner;
    const journal = {
      subChatId,
      toolCallId,
      serverName,
      ...(appName !== undefined && { appName }),
      appOwner: { ...appOwner },
      schemaVersion,
      protocolVersion: FORM_PROTOCOL_VERSION,
      resourceDigest: sha256Hex(JSON.stringify(resource)),
      presentationMessages,
    };
    const surfaces = applyA2uiMessages(new Map(), presentationMessages);
    return this.#store({ journal, state: emptyState, surfaces }).journal;
  }

  /** Prepares the form for a change by the user. */
  async #open(call: FormCall): Promise<{ binding: Binding; owner: FormOwner }> {
    await this.preparePresentation(call);
    const { owner } = this.assertOwner(call);
    await owner.assertSessionActive();
    owner.assertCurrent();
    const binding = this.#bindings.get(keyOf(call));
    if (!binding) throw bindingUnavailable();
    return { binding, owner };
  }

  #store(binding: Binding): Binding {
    const { journal } = binding;
    writeStoredForm(binding, this.#deps.findLiveMessageId(journal));
    this.#bindings.set(keyOf(journal), binding);
    return binding;
  }

  async #readInteraction({
    subChatId,
    serverName,
    appOwner,
  }: FormJournal): Promise<ShownForm['interaction']> {
    try {
      const owner = this.#deps.resolveOwner(subChatId, serverName);
      if (!owner) return { enabled: false, reason: 'CAPABILITY_REVOKED' };
      owner.assertCurrent();
      await owner.assertSessionActive();
      const isSameApp = appOwner.appId === owner.identity.appId;
      return isSameApp ? { enabled: true } : { enabled: false, reason: 'INCOMPATIBLE' };
    } catch (error) {
      const reason = (errorCode(error) ?? errorMessage(error)) || 'A2UI operation failed';
      return { enabled: false, reason };
    }
  }
}

function keyOf({ subChatId, toolCallId }: FormKey): string {
  return joinKey(subChatId, toolCallId);
}

/** Returns the names under which a stored call may refer to its tool. */
function listNames({ type, ...part }: McpAppPresentationFact['part']): string[] {
  const { toolName, input } = part as { toolName?: unknown; input?: unknown };
  const names = [
    toolName,
    isRecord(input) ? input.toolName : undefined,
    type.replace(/^tool-/, ''),
  ];
  return names.filter((name) => typeof name === 'string' && name !== '') as string[];
}

function toText(text: string) {
  return { type: 'text' as const, text };
}

function bindingUnavailable(): Error {
  return new Error('A2UI live binding is unavailable');
}
