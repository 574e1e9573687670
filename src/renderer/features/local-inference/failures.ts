import type { FailureTexts } from '#renderer/platform/design/failure-text.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';

/** Explains why a step of the set-up does not pass, by the code in its detail. */
export const setupProblems: Partial<Record<string, LabelKey>> = {
  not_allowlisted: 'localModel.problem.unsupported',
  no_enabled_profile: 'localModel.problem.unsupported',
  policy_disabled: 'localModel.problem.unsupported',
  DISK_SPACE_INSUFFICIENT: 'localModel.problem.disk',
  FILE_SYSTEM_UNSUPPORTED: 'localModel.problem.fileSystem',
  MEMORY_INSUFFICIENT: 'localModel.problem.memory',
  AVAILABLE_MEMORY_INSUFFICIENT: 'localModel.error.memory',
  NETWORK_UNAVAILABLE: 'localModel.problem.network',
  GPU_UNAVAILABLE: 'localModel.problem.graphics',
  DRIVER_UNAVAILABLE: 'localModel.problem.graphics',
};

const driver = 'localModel.error.driver';

export const localModelFailures: FailureTexts = {
  DEVICE_PROBE_FAILED: 'localModel.error.unavailable',
  LOCAL_RUNTIME_UNAVAILABLE: 'localModel.error.unavailable',
  LOCAL_MODEL_SESSION_CONTINUATION_UNAVAILABLE: 'localModel.session.notContinued',
  LOCAL_MODEL_SOURCE_INVALID: 'localModel.error.source',
  LOCAL_ARTIFACT_DOWNLOAD_FAILED: 'localModel.error.download',
  LOCAL_ARTIFACT_REFUSED: 'localModel.error.damaged',
  DISK_FULL: 'localModel.error.diskFull',
  LOCAL_RUNTIME_MEMORY_INSUFFICIENT: 'localModel.error.memory',
  LOCAL_RUNTIME_EXITED: 'localModel.error.exited',
  WINDOWS_ADRENO_UNAVAILABLE: driver,
  WINDOWS_INSTALL_REPARSE_POINT: 'localModel.error.folder',
  WINDOWS_INSTALL_VOLUME_UNAVAILABLE: 'localModel.error.folder',
  WINDOWS_OPENCL_RUNTIME_UNAVAILABLE: driver,
  WINDOWS_VC_RUNTIME_INSPECTION_FAILED: driver,
  WINDOWS_VC_RUNTIME_UNAVAILABLE: driver,
  WINDOWS_VULKAN_UNAVAILABLE: driver,
};
