import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { createFormOwners } from '#main/lib/apps/views/form-owners.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { resolveA2uiAdaptorToolName } from '#main/lib/chat-sessions/sdk-events/tool-output-readers.ts';
import { agentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getMcpApps } from '#main/lib/mcp/apps/mcp-apps.ts';
import { readMcpAppPresentationFact } from '#main/lib/mcp/apps/presentation-fact.ts';
import { resolveMcpToolMeta } from '#main/lib/mcp/apps/tool-names.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import type { PoolClient } from '#main/lib/mcp/servers/pool-client.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { readFormUri } from '#shared/embedded-apps/forms.ts';
import { errorMessage } from '#shared/errors.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';
import { A2uiUpstreamFacade } from './a2ui-upstream-facade.ts';
import type { FormCall } from './a2ui-upstream-service.ts';
import type { FormKey } from './form-store.ts';

const log = createCategoryLogger('Forms');

export const a2uiUpstream = new A2uiUpstreamFacade(async () => {
  const { A2uiUpstreamService } = await import('./a2ui-upstream-service.ts');
  const owners = createFormOwners(getMcpRuntime().pool);
  return new A2uiUpstreamService({
    resolveOwner: (...conversation) => owners.resolveA2uiAppOwner(...conversation),
    readFact: (subChatId, toolCallId) => readFact({ subChatId, toolCallId }),
    findLiveMessageId({ subChatId, toolCallId }) {
      const answer = getChatSessions().sessions.getSnapshot(subChatId);
      const isLive = answer?.parts.some(
        (part) => 'toolCallId' in part && part.toolCallId === toolCallId,
      );
      return isLive ? answer?.assistantMessageId : undefined;
    },
    getClients: listClients,
    callTool: ({ name, input, meta, assertCurrent, ...place }) =>
      getMcpApps().views.callToolOf(
        requireChatIdentityScope(),
        place,
        // The user has just pressed the button for it, in a page of ours.
        { name, arguments: input, isPreauthorized: true },
        async () => {
          assertCurrent();
          return { subChatId: place.subChatId, ...(meta && { meta }) };
        },
      ),
  });
});

/** Prepares forms as soon as tools answer with them, so that they are kept even if nobody looks at the conversation. */
export function startForms(): Dispose {
  const { extensions } = getChatSessions();
  const { pool } = getMcpRuntime();
  let applications = new Map<string, PoolClient>();
  const disposals = [
    extensions.consumers.register({
      onEvent({ subChatId }, event) {
        if (event.type !== 'tool-output-available' || !readFormUri(event.output)) return;
        const turnId = agentTurnEventStream.currentTurnId(subChatId);
        prepareForm({ subChatId, toolCallId: event.toolCallId }).then(
          (form) => {
            const isSameTurn = agentTurnEventStream.currentTurnId(subChatId) === turnId;
            if (form && isSameTurn) agentTurnEventStream.observeForm(subChatId, form);
          },
          (error: unknown) => {
            log.warn('Failed to prepare a form', { error: errorMessage(error) });
          },
        );
      },
    }),
    extensions.scopes.register(({ subChatId }) => async () => {
      await a2uiUpstream.persistSession({ subChatId });
    }),
    pool.onStateChange(() => {
      const { scope } = getAuthManagerV2().getLocalIdentityStatus();
      const clients = scope ? pool.getAll(scope) : [];
      const previous = applications;
      applications = new Map(
        clients.filter(({ runtimeOwner }) => runtimeOwner).map((client) => [client.name, client]),
      );
      for (const [serverName, client] of previous) {
        if (applications.get(serverName) === client) continue;
        void a2uiUpstream.disposeServer({ serverName });
      }
    }),
  ];
  return () => disposeAll(disposals);
}

/** Returns null if the tool call has no form that may be shown here. */
export async function prepareForm(key: FormKey) {
  const call = describeCall(key);
  return call && a2uiUpstream.preparePresentationForToolOutput(call);
}

/** Returns what a change of a form has to name. Throws if the tool call has none. */
export function requireFormCall(key: FormKey): FormCall {
  const call = describeCall(key);
  const resourceUri = call && readFormUri(call.output);
  const serverName = call && resolveMcpToolMeta(call.adaptorToolName, listClients()).upstreamName;
  if (!resourceUri || !serverName) throw new Error('A2UI presentation owner is unavailable');
  const { adaptorToolName } = call;
  return { ...key, adaptorToolName, serverName, resourceUri };
}

function describeCall(key: FormKey) {
  const part = readFact(key)?.part;
  const adaptorToolName = part && isToolPart(part) ? resolveA2uiAdaptorToolName(part) : null;
  if (!part || !isToolPart(part) || adaptorToolName === null) return null;
  return { ...key, adaptorToolName, output: part.output };
}

function readFact({ subChatId, toolCallId }: FormKey) {
  return readMcpAppPresentationFact(subChatId, toolCallId, undefined, {
    getLiveAnswer: (id) => getChatSessions().sessions.getSnapshot(id),
  });
}

function listClients(): PoolClient[] {
  return getMcpRuntime().pool.getConnected(requireChatIdentityScope());
}
