import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { errorCode } from '#shared/errors.ts';
import type { WorkbenchInstallProgress } from '#shared/workbenches/records.ts';

interface InstallOutcome {
  operation: WorkbenchInstallProgress['operation'];
  vadavorId: string;
  source?: 'local_zip' | 'market';
  fromVersion?: string;
  toVersion?: string;
  errorCode?: string;
}

/** Records how an operation ended. Never rejects. */
export function trackVadavorInstallOutcome(outcome: InstallOutcome): void {
  const { operation, vadavorId, source, fromVersion, toVersion, errorCode: error_code } = outcome;
  const result = error_code === undefined ? 'success' : 'failure';
  const event = {
    module: 'workbench',
    event_type: `vadavor_${operation}_${result}`,
    result,
    vadavor_id: vadavorId,
    ...(source !== undefined && { source }),
    ...(fromVersion !== undefined && { from_version: fromVersion }),
    ...(toVersion !== undefined && { to_version: toVersion }),
    ...(error_code !== undefined && { error_code }),
  };
  trackingService.trackImmediate(event).catch(() => {});
}

/** Returns the code that the window and the records get for a failed installation. */
export function toInstallErrorCode(error: unknown): string {
  const code = errorCode(error) ?? '';
  const isKnown = /^(?:VADAVOR|IDENTITY)_/.test(code) || code === 'INVALID_WORKBENCH_PACKAGE';
  return isKnown ? code : 'VADAVOR_INSTALL_FAILED';
}
