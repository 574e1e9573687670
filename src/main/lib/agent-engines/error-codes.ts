import type { HarnessSafetyAdmissionCode } from './admission/compatibility.ts';
import type { AgentRuntimeAdmissionCode } from './runtime-host/runtime-host.ts';
import type { HostDirectValidationCode } from './auxiliary/host-direct.ts';
import type { ModelCatalogErrorCode } from './models/model-catalog-error.ts';
import type { ImageLeaseErrorCode } from './opencode/image-lease.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    agentEngines:
      | HostDirectValidationCode
      | ImageLeaseErrorCode
      | ModelCatalogErrorCode
      | 'ENGINE_CHOICE_UNAVAILABLE'
      | 'AGENT_RUNTIME_EXITED'
      | 'AGENT_SESSION_EXPIRED'
      | 'CUSTOM_MODEL_KEY_UNAVAILABLE'
      | 'ENGINE_FAILED'
      | 'ENGINE_PROCESS_NOT_STOPPED'
      | 'ENGINE_RUN_ACTIVE'
      | 'ENGINE_TRANSPORT_FAILED'
      | 'ENGINE_WORKSPACE_UNSAFE'
      | 'OPENCODE_SNAPSHOT_ID_INVALID'
      | 'ENGINE_SESSION_BINDING_CONFLICT'
      | 'NATIVE_HISTORY_BUSY'
      | 'PLUGIN_HOOK_RUNTIME_COMPATIBILITY_UNSUPPORTED'
      | HarnessSafetyAdmissionCode
      | AgentRuntimeAdmissionCode
      | 'LOCAL_MODEL_SESSION_MODEL_LOCKED'
      | 'MODEL_CONNECTION_UNAVAILABLE'
      | 'PARENT_MODEL_CONFLICT'
      | 'PRECONDITION_FAILED'
      | 'MAIN_SESSION_NOT_STOPPED'
      | 'TURN_REPLAY_BUSY'
      | 'TURN_REPLAY_CONFLICT'
      | 'TURN_REPLAY_UNAVAILABLE'
      | 'UTILITY_MODEL_FAILED'
      | 'ENGINE_INITIALIZATION_FAILED'
      | 'ENGINE_LAUNCH_FAILED'
      | 'ENGINE_REQUEST_FAILED'
      | 'ENGINE_TURN_STOPPED'
      | 'OPENCODE_PROMPT_INVALID';
  }
}
