export const computerUseConnectorName = 'computer-use';
export const computerUseConnectorId = `provider:${computerUseConnectorName}`;

export type ComputerUseUnsupportedReason =
  | 'platform_unsupported'
  | 'architecture_unsupported'
  | 'macos_version_unsupported'
  /** This build of the application has no release of the runtime. */
  | 'runtime_not_released';

export interface ComputerUseStatus {
  isSupported: boolean;
  unsupportedReason?: ComputerUseUnsupportedReason;
  platform: string;
  enabled: boolean;
  registered: boolean;
  runtimeReady: boolean;
  runtimeVersion?: string;
  /** Set on Windows only. */
  windowsInstallState?: 'not_installed' | 'installing' | 'prefetching' | 'failed' | 'installed';
  installError?: string;
}
