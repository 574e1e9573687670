import { untilAborted } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import { canonicalJson } from '#shared/json.ts';
import type { AcpEventMapper } from '../events/acp-event-mapper.ts';
import type { ScopedEngineEvent } from '../events/engine-event.ts';
import type {
  EngineInteractionHandler,
  EngineInteractionRequest,
  EngineInteractionResponse,
} from '../events/engine-interaction.ts';
import { projectEngineToolInputReplacement } from '#shared/agent-engines/native-tools.ts';
import { fieldsOf } from '../events/wire-values.ts';
import { JSON_RPC_CODES, JsonRpcError } from '../failures/acp-errors.ts';
import type { EngineDiagnosticSink } from '../processes/engine-diagnostics.ts';
import {
  type AcpInteractionExchange,
  decodeAcpFormElicitation,
  decodeAcpUrlElicitation,
} from '../events/acp-elicitation.ts';
import { createAcpInteractionCodec } from './acp-interaction-codec.ts';
import type { AcpEngineProfile } from './engine-profiles.ts';

interface InteractionDeps {
  engineId: string;
  profile: AcpEngineProfile;
  mapper: AcpEventMapper;
  handler: EngineInteractionHandler;
  emit: (events: ScopedEngineEvent[]) => void;
  onDiagnostic: EngineDiagnosticSink;
}

/** Answers an engine's requests. Every request gets a response, because an engine waits for one forever. */
export class AcpInteractions {
  readonly #deps: InteractionDeps;
  readonly #codec;

  constructor(deps: InteractionDeps) {
    this.#deps = deps;
    this.#codec = createAcpInteractionCodec(deps.profile.interactions);
  }

  /** `signal` is that of the running turn. Without one, the request is cancelled. */
  async answer(method: string, params: unknown, id: string, signal?: AbortSignal): Promise<object> {
    // OpenCode asks for this after each edit, although it is not offered, and then writes the file itself.
    if (method === 'fs/write_text_file' && this.#deps.engineId === 'opencode') return {};
    const exchange = this.#decode(method, params, id);
    if (!signal || signal.aborted) return exchange.encode({ action: 'cancel' });
    try {
      const request = this.#completeFromToolCall(exchange.request, params);
      const response = await untilAborted(this.#deps.handler(request, { signal }), signal);
      return exchange.encode(this.#withNativeInput(request, response));
    } catch (error) {
      const detail = { level: 'warn', method, error: errorMessage(error) } as const;
      if (!signal.aborted) this.#deps.onDiagnostic('Failed to answer an engine request', detail);
      return exchange.encode({ action: 'cancel' });
    }
  }

  #decode(method: string, params: unknown, id: string): AcpInteractionExchange {
    let exchange;
    try {
      exchange =
        this.#codec.decode(method, params, id) ??
        decodeAcpUrlElicitation(method, params, id) ??
        decodeAcpFormElicitation(method, params, id);
    } catch (error) {
      const message = errorMessage(error);
      throw new JsonRpcError(method, { code: JSON_RPC_CODES.invalidParams, message });
    }
    if (exchange) return exchange;
    const message = `Method not found: ${method}`;
    throw new JsonRpcError(method, { code: JSON_RPC_CODES.methodNotFound, message });
  }

  /** A permission request seldom names its tool, and may lack the input. The tool call has both. */
  #completeFromToolCall(
    request: EngineInteractionRequest,
    params: unknown,
  ): EngineInteractionRequest {
    if (request.kind !== 'permission') return request;
    const { mapper, emit } = this.#deps;
    emit(mapper.absorbScopedPermissionToolSnapshot(fieldsOf(fieldsOf(params).toolCall)));
    const tool = mapper.findToolStateMatch(request.toolCallId, request.metadata, true).match?.tool;
    return tool
      ? { ...request, toolName: tool.toolName, toolInput: tool.input ?? request.toolInput }
      : request;
  }

  #withNativeInput(
    request: EngineInteractionRequest,
    response: EngineInteractionResponse,
  ): EngineInteractionResponse {
    if (request.kind !== 'permission' || !('updatedInput' in response) || !response.updatedInput) {
      return response;
    }
    const { engineId, profile } = this.#deps;
    const { toolName, toolInput } = request;
    const replacement = response.updatedInput;
    const native = projectEngineToolInputReplacement(engineId, toolName, toolInput, replacement);
    if (canonicalJson(native) === canonicalJson(toolInput)) {
      return { ...response, updatedInput: undefined };
    }
    if (profile.acceptsUpdatedInput) return { ...response, updatedInput: native };
    // The engine would run its original input, which is not what was approved.
    const message = 'The engine cannot run the tool with a changed input.';
    return { action: 'reject', denial: { kind: 'policy-blocked', message } };
  }
}
