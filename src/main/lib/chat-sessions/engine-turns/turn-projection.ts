import type { EngineEvent, EngineEventScope } from '#main/lib/agent-engines/events/engine-event.ts';
import type { EngineRunResult } from '#main/lib/agent-engines/events/engine-session.ts';
import { normalizeEngineToolName } from '#shared/agent-engines/native-tools.ts';
import type { BoundLogger } from '#shared/bound-logger.ts';
import { errorName } from '#shared/errors.ts';
import { builtinServerName, builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { SdkMessage } from '#shared/model-api/sdk-messages.ts';
import type { RuntimeMediaAssetStore } from '../media/runtime-media-asset-store.ts';
import {
  type EngineInlineMediaAsset,
  projectEngineInlineMediaAssets,
} from '../projection/runtime-events/artifacts.ts';
import { projectQuestions } from '../projection/runtime-events/question-projection.ts';
import { RuntimeEventProjectionRouter } from '../projection/runtime-events/router.ts';
import { RuntimeEventToChatSessionProjector } from '../projection/runtime-events/runtime-event-projector.ts';
import type { ApiErrorOptions } from '../sdk-events/api-error-projection.ts';
import { EngineEventToSdkMessage } from '../sdk-events/engine-events/engine-event-converter.ts';
import { normalizeSdkToolUseResult } from '../sdk-events/engine-events/mcp-results.ts';
import {
  type McpToolResultSidecar,
  shouldPreserveCompleteResult,
  type TurnKey,
} from '../sdk-events/mcp-tool-result-sidecar.ts';
import { SdkMessageToSessionEventAdapter } from '../sdk-events/sdk-message-adapter.ts';
import type { EngineRuntime } from './engine-runtime.ts';

const hostMcpServerNames = [builtinServerName];

export interface ProjectionDeps {
  sidecar: McpToolResultSidecar;
  mediaStore: Pick<RuntimeMediaAssetStore, 'persist'>;
  apiErrors: ApiErrorOptions;
}

interface Turn {
  key: TurnKey;
  turnId: string;
  getRuntime: () => EngineRuntime;
  log: BoundLogger;
}

/** Converts the engine events of one turn to session events, by the direct or the SDK-style way. */
export class EngineTurnProjection {
  readonly #turn: Turn;
  readonly #deps: ProjectionDeps;
  readonly #router: RuntimeEventProjectionRouter;
  readonly #projector: RuntimeEventToChatSessionProjector;
  readonly #converter: EngineEventToSdkMessage;
  readonly #adapter: SdkMessageToSessionEventAdapter;

  constructor(turn: Turn, deps: ProjectionDeps) {
    const { session, scope } = turn.getRuntime();
    const engine = session.engineId;
    this.#turn = turn;
    this.#deps = deps;
    this.#router = new RuntimeEventProjectionRouter(engine, hostMcpServerNames);
    this.#projector = new RuntimeEventToChatSessionProjector({
      engine,
      hostMcpServerNames,
      projectQuestions,
      onCompaction: ({ status }) => turn.log.info('Engine compaction updated', { status }),
    });
    this.#converter = new EngineEventToSdkMessage({
      engine,
      sessionId: scope.hostSessionId,
      toHostToolName: (nativeName) => this.#toHostToolName(nativeName),
      onMcpToolResult: ({ toolCallId, result }) => this.#keepEngineResult(toolCallId, result),
      log: turn.log,
    });
    this.#adapter = new SdkMessageToSessionEventAdapter({
      ...deps.apiErrors,
      compactionOutcomesV2: true,
      providerFailureEnabled: true,
      completeResults: { sidecar: deps.sidecar, turn: turn.key },
    });
  }

  /** Projects the event at once. The result is a promise only if the event carries media to store. */
  project(event: EngineEvent, scope: EngineEventScope): SessionEvent[] | Promise<SessionEvent[]> {
    const { sequencer, scope: ids } = this.#turn.getRuntime();
    const envelope = sequencer.wrap({ ...ids, turnId: this.#turn.turnId, scope }, event);
    if (this.#router.route(event) === 'legacy') {
      if (scope.kind === 'root') {
        return [...this.closeStreams(), ...this.#adapt(this.#converter.convert(event))];
      }
      this.#followSubAgentCall(event);
    }
    const events = this.#projector.project(envelope);
    const assets = projectEngineInlineMediaAssets(envelope);
    if (assets.length === 0) return events;
    return Promise.all(assets.map((asset) => this.#storeAsset(asset))).then((stored) => [
      ...events,
      ...stored.flat(),
    ]);
  }

  closeStreams(): SessionEvent[] {
    return this.#projector.closeStreams();
  }

  /** Ends a call whose result the engine will not report. */
  endToolCall(toolCallId: string): SessionEvent[] {
    return this.#adapt(this.#converter.toolDone(toolCallId, ''));
  }

  beginManualCompaction(): SessionEvent[] {
    const compaction = { compaction_id: this.#turn.turnId, status: 'in-progress' } as const;
    return this.#adapt([{ type: 'system', subtype: 'compaction', ...compaction }]);
  }

  finish({ failure, stopReason }: Omit<EngineRunResult, 'runId'>): SessionEvent[] {
    if (failure) {
      const code = failure.source?.code?.toString();
      const result = this.#converter.error({ message: failure.safeMessage, code, failure });
      return [...this.#projector.finish('failed'), ...this.#adapt(result)];
    }
    const isCancelled = stopReason === 'cancelled';
    const ending = {
      stop_reason: stopReason,
      ...(isCancelled && { terminal_reason: 'interrupted' }),
    };
    return [
      ...this.#projector.finish(isCancelled ? 'cancelled' : 'completed'),
      ...this.#adapt(this.#converter.finish('success', ending)),
    ];
  }

  #toHostToolName(nativeName: string): string {
    const { session, tools } = this.#turn.getRuntime();
    const name = normalizeEngineToolName(session.engineId, nativeName, hostMcpServerNames);
    return tools.toHostName(name.replace(builtinToolPrefix, '')) ?? name;
  }

  /** A sub-agent's call has no part in the message, but the tool side waits until the call is announced. */
  #followSubAgentCall(event: EngineEvent): void {
    if (event.type !== 'ToolCallStart' && event.type !== 'ToolCallResult') return;
    const { toolCallId: id } = event;
    const use = { ...this.#turn.key, originalToolUseId: id, compositeToolCallId: id };
    const { sidecar } = this.#deps;
    if (event.type === 'ToolCallResult') sidecar.takeToolResultRecovery(use);
    else {
      const sdkToolName = this.#toHostToolName(event.toolName);
      sidecar.registerPendingToolUse({ ...use, sdkToolName, input: event.input });
    }
  }

  #adapt(messages: readonly SdkMessage[]): SessionEvent[] {
    return messages.flatMap((message) => this.#adapter.convert(message));
  }

  /** Keeps the engine's copy of a result, unless the tool side has stored the original. */
  #keepEngineResult(toolCallId: string, value: unknown): void {
    const { sidecar } = this.#deps;
    const call = { ...this.#turn.key, toolCallId, adaptorToolName: '' };
    const result = normalizeSdkToolUseResult(value);
    if (sidecar.findEntryForCall(call)?.entry.stored || !shouldPreserveCompleteResult(result))
      return;
    sidecar.storeToolResultForCall({ ...call, result }, 'preview');
  }

  async #storeAsset({ asset }: EngineInlineMediaAsset): Promise<SessionEvent[]> {
    const { assetId, base64Data: _, ...described } = asset;
    const { sourceToolCallId: toolCallId, mediaType, mimeType } = asset;
    try {
      const file = await this.#deps.mediaStore.persist({
        ...asset,
        chatId: this.#turn.key.sourceChatId,
      });
      if (toolCallId && mediaType === 'image') {
        return [
          { type: 'tool-image-available', toolCallId, imagePath: file.path, mediaType: mimeType },
        ];
      }
      const artifact = {
        artifactId: assetId,
        disposition: 'inline',
        ...described,
        ...file,
      } as const;
      return [{ type: 'artifact-available', artifact }];
    } catch (error) {
      this.#turn.log.warn('Failed to store media from the engine', { errorName: errorName(error) });
      return [];
    }
  }
}
