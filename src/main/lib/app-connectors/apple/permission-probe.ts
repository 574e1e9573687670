import type { AppleConnectorId } from '#shared/app-connectors/apple.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { APPLE_CONNECTORS_META } from './connector-meta.ts';
import { PermissionDeniedError } from './jxa/errors.ts';
import type { ExecuteJxa } from './jxa/execute-jxa.ts';

type PermissionResult = { granted: true } | { granted: false; error: string };

/** Each script only reads. The first one makes macOS ask the user for the permission. */
const PERMISSION_TEST_SCRIPTS: Readonly<Record<AppleConnectorId, string>> = {
  calendar: 'Application("Calendar").calendars.length',
  contacts: 'Application("Contacts").people.length',
  mail: 'Application("Mail").accounts.length',
  notes: 'Application("Notes").folders.length',
  reminders: 'Application("Reminders").lists.length',
};

/** The user may take a while to answer. */
const probeTimeoutMs = 60_000;

/** Returns whether macOS lets this application control the connector's application. Never throws. */
export async function checkPermission(
  connectorId: AppleConnectorId,
  { executeJxa, log }: { executeJxa: ExecuteJxa; log: CategoryLogger },
): Promise<PermissionResult> {
  const { appName } = APPLE_CONNECTORS_META[connectorId];
  const fields = { connectorId, appName };
  try {
    const script = PERMISSION_TEST_SCRIPTS[connectorId];
    await executeJxa(script, { appName, timeoutMs: probeTimeoutMs });
    log.info('Permission check passed', fields);
    return { granted: true };
  } catch (error) {
    if (error instanceof PermissionDeniedError) {
      log.warn('Permission check failed: denied', fields);
      return { granted: false, error: 'permission_denied' };
    }
    const message = errorMessage(error);
    log.error('Permission check failed: unexpected error', { ...fields, error: message });
    return { granted: false, error: message };
  }
}
