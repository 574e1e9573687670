import type { ModelCatalogErrorCode } from './models/model-catalog-error.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    agentEngines:
      | ModelCatalogErrorCode
      | 'AGENT_RUNTIME_EXITED'
      | 'AGENT_SESSION_EXPIRED'
      | 'CUSTOM_MODEL_KEY_UNAVAILABLE'
      | 'ENGINE_FAILED'
      | 'LOCAL_MODEL_SESSION_MODEL_LOCKED'
      | 'PARENT_MODEL_CONFLICT'
      | 'PRECONDITION_FAILED'
      | 'MAIN_SESSION_NOT_STOPPED'
      | 'TURN_REPLAY_BUSY'
      | 'TURN_REPLAY_CONFLICT'
      | 'TURN_REPLAY_UNAVAILABLE'
      | 'UTILITY_MODEL_FAILED';
  }
}
