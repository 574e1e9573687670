import type { Dispose } from '#shared/async/disposable.ts';
import {
  LOCAL_INFERENCE_MODEL_CONNECTION_STRATEGY_ID,
  type ModelConnectionStrategy,
  RuntimeModelConnectionUnavailableError,
} from './model-connection.ts';

/** Describes the model that runs on this device. */
export interface LocalModelDescriptor {
  modelId: string;
  displayName: string;
  manifestVersion: string;
  contextWindow: number;
  maxOutputTokens: number;
  isReasoning: boolean;
}

interface LocalEndpoint {
  url: string;
  apiKey?: string;
  /** Changes whenever the server is started again. */
  generation: string;
}

/** The service that runs the model server on this device. */
export interface LocalInferenceService {
  getState(): { eligibility?: { eligible: boolean } };
  currentReadyEndpoint(modelId: string): LocalEndpoint | undefined;
}

export interface LocalInferenceProductModelBridge {
  getModelDescriptor(): LocalModelDescriptor & { enabled: boolean; ready: boolean };
  acquireEndpoint(request: { modelId: string }): LocalEndpoint & { release(): void };
  isEndpointGenerationCurrent(generation: string): boolean;
}

let registered: LocalInferenceProductModelBridge | undefined;

/** Offers the local model to the catalogue and to engines until disposed. */
export function registerLocalInferenceProductModelBridge(
  bridge: LocalInferenceProductModelBridge,
): Dispose {
  registered = bridge;
  return () => {
    if (registered === bridge) registered = undefined;
  };
}

export function getLocalInferenceProductModelBridge():
  | LocalInferenceProductModelBridge
  | undefined {
  return registered;
}

export function createLocalInferenceProductModelBridge(deps: {
  model: LocalModelDescriptor;
  service: LocalInferenceService;
}): LocalInferenceProductModelBridge {
  const { model, service } = deps;
  const findEndpoint = (): LocalEndpoint | undefined => service.currentReadyEndpoint(model.modelId);
  return {
    getModelDescriptor: () => ({
      ...model,
      enabled: service.getState().eligibility?.eligible !== false,
      ready: findEndpoint() !== undefined,
    }),
    acquireEndpoint({ modelId }) {
      if (modelId !== model.modelId) {
        throw new RuntimeModelConnectionUnavailableError(`本地推理模型不匹配：${modelId}`);
      }
      const endpoint = findEndpoint();
      if (!endpoint) throw notReady();
      return { ...endpoint, release() {} };
    },
    isEndpointGenerationCurrent: (generation) => findEndpoint()?.generation === generation,
  };
}

export function createLocalInferenceModelConnectionStrategy(
  getBridge = getLocalInferenceProductModelBridge,
): ModelConnectionStrategy {
  const id = LOCAL_INFERENCE_MODEL_CONNECTION_STRATEGY_ID;
  return {
    id,
    async open({ modelId, modelProtocol: protocol }) {
      const bridge = getBridge();
      if (!bridge) throw notReady();
      const endpoint = bridge.acquireEndpoint({
        modelId: modelId ?? bridge.getModelDescriptor().modelId,
      });
      const baseUrl = checkedLoopbackBaseUrl(endpoint.url);
      return Object.freeze({
        strategyId: id,
        protocol,
        baseUrl,
        invocationTarget: baseUrl,
        // Engines refuse to start without some key.
        apiKey: endpoint.apiKey ?? 'local',
        generation: `${id}:${endpoint.generation}`,
        isCurrent: () => bridge.isEndpointGenerationCurrent(endpoint.generation),
        takeLastFailure: () => undefined,
        getAnswerNotes: () => ({ isCut: false, summaries: 0 }),
        release: () => endpoint.release(),
      });
    },
    async close() {},
  };
}

/** Returns the API address of the local server. Throws unless it is a literal loopback address with a port. */
export function checkedLoopbackBaseUrl(endpoint: string): string {
  if (!URL.canParse(endpoint)) {
    throw new RuntimeModelConnectionUnavailableError('本地推理服务返回了无效 endpoint');
  }
  const { protocol, hostname, username, password, search, hash, port, origin } = new URL(endpoint);
  const isLoopback = protocol === 'http:' && ['127.0.0.1', '[::1]'].includes(hostname);
  if (!isLoopback || username || password || search || hash || !port) {
    throw new RuntimeModelConnectionUnavailableError(
      '本地推理 endpoint 必须是无凭据的 HTTP 回环地址',
    );
  }
  // The parser has already refused a port above 65535.
  if (Number(port) < 1)
    throw new RuntimeModelConnectionUnavailableError('本地推理 endpoint 端口无效');
  return `${origin}/v1`;
}

function notReady(): Error {
  return new RuntimeModelConnectionUnavailableError(
    '本地推理服务尚未就绪，请先完成模型准备与健康检查',
  );
}
