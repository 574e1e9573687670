import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import { getTrackingUserAttributes } from '#main/lib/observability/tracking-user.ts';
import { KPW_EVENTS } from '#shared/tracking-events/connectors.ts';
import type { KpwCallOutcome } from './call-outcome.ts';
import { booleanFlags, splitFlag, valueFlags } from './global-flags.ts';
import { getKpwAuthIdentityScope } from './managed-auth.ts';
import { isKpwSilentAccessEnabled } from './silent-access.ts';

interface IdentityFields {
  user_id?: string;
  org_id?: string;
  /** Whether the user prefers their own account to that of the organisation. */
  manual_auth_selected: string;
  /** Whether the user is expected to need no sign-in. */
  expected_silent_access: string;
}

type CallFields = IdentityFields & { auth_mode?: string };

interface Deps {
  getUser: () => Record<string, string>;
  getOrgId: () => string | null | undefined;
  getStatus: () => { sessionGeneration: number; identityVersion: number | null };
}

const defaultDeps: Deps = {
  getUser: getTrackingUserAttributes,
  getOrgId: () => getAuthManagerV2().getCommittedAuthContextSnapshot()?.orgId,
  getStatus: () => getAuthManagerV2().getIdentityScopeStatus(),
};

/** Returns who is signed in, as far as it is known. */
export function getKpwTrackingIdentityFields({
  getUser,
  getOrgId,
}: Deps = defaultDeps): IdentityFields {
  const fields: IdentityFields = {
    manual_auth_selected: 'unknown',
    expected_silent_access: 'unknown',
  };
  try {
    const { user_id: userId } = getUser();
    if (userId) fields.user_id = userId;
    const orgId = getOrgId();
    if (orgId) fields.org_id = orgId;
    const scope = getKpwAuthIdentityScope();
    if (scope.authMode === 'unavailable') return fields;
    const isOwnAccount = scope.authMode === 'manual' && scope.reason === 'own-account-selected';
    fields.manual_auth_selected = String(isOwnAccount);
    fields.expected_silent_access = String(Boolean(orgId) && isKpwSilentAccessEnabled());
  } catch {
    // A call is tracked with what is known.
  }
  return fields;
}

/**
 * Returns a function that reads the fields of a call. They are those of the identity that is signed in now, also for a call
 * that ends under another one.
 */
export function createKpwCallTrackingFieldsReader(
  deps: Deps = defaultDeps,
): (authMode?: string) => CallFields {
  const captured = getKpwTrackingIdentityFields(deps);
  const status = readStatus(deps);
  return (authMode) => {
    const current = getKpwTrackingIdentityFields(deps);
    const isSameIdentity =
      status !== undefined &&
      status === readStatus(deps) &&
      current.user_id === captured.user_id &&
      current.org_id === captured.org_id;
    if (!isSameIdentity) return captured;
    return { ...current, ...(authMode && { auth_mode: authMode }) };
  };
}

function readStatus({ getStatus }: Deps): string | undefined {
  try {
    const { sessionGeneration, identityVersion } = getStatus();
    return `${sessionGeneration}:${identityVersion}`;
  } catch {
    return undefined;
  }
}

const knownCommands: ReadonlySet<string> = new Set([
  'aitable record',
  'auth login',
  'auth logout',
  'auth status',
  'calendar event',
  'chat message',
  'config list',
  'config set',
  'contact dept',
  'contact user',
  'doc create',
  'doc get',
  'doc list',
  'doc search',
  'doc update',
  'mail message',
  'minutes list',
  'profile list',
  'profile ls',
  'profile use',
  'sheet range',
  'todo task',
]);

/** Returns which command a call has run, without anything that the user has written. */
export function getKpwTrackingCommand(args: readonly string[]): string {
  const words: string[] = [];
  for (let index = 0; index < args.length && words.length < 2; index++) {
    const word = args[index]!;
    if (!word.startsWith('-')) {
      if (words.length === 0 && ['api', 'version', 'help'].includes(word)) return word;
      words.push(word);
      continue;
    }
    const { name, value } = splitFlag(word);
    if (valueFlags.has(name) || name === '--profile') {
      if (value !== undefined) continue;
      index += 1;
      if (args[index]?.startsWith('-') ?? true) return 'unknown';
    } else if (!booleanFlags.has(name) && name !== '--help' && name !== '-h') {
      return name === '--version' && words.length === 0 ? 'version' : 'unknown';
    }
  }
  if (words.length === 0)
    return args.some((word) => ['--help', '-h'].includes(word)) ? 'help' : 'unknown';
  const command = words.join(' ');
  return knownCommands.has(command) ? command : 'unknown';
}

interface TrackedCall {
  args: readonly string[];
  authMode: string;
  executionEnv?: string;
}

interface KpwCallTracking {
  /** Call it whenever the tool starts for the call. */
  executionStarted: () => void;
  finish: (outcome: KpwCallOutcome) => void;
}

/** Records one call for the usage analysis. This never fails the call. */
export function startKpwCallTracking(
  { args, authMode, executionEnv }: TrackedCall,
  track: (event: TrackingEvent) => void = (event) => trackingService.track(event),
): KpwCallTracking {
  const readFields = createKpwCallTrackingFieldsReader();
  const startedAt = Date.now();
  const report = (eventType: string, more: object = {}): void => {
    try {
      track({
        event_type: eventType,
        ...readFields(authMode),
        entry_path: 'agent_shell',
        ...(executionEnv && { execution_env: executionEnv }),
        command: getKpwTrackingCommand(args),
        ...more,
      });
    } catch {
      // The command matters more.
    }
  };
  report(KPW_EVENTS.CALL_START);
  return {
    executionStarted: () => report(KPW_EVENTS.CALL_EXECUTION_START),
    finish: (outcome) =>
      report(KPW_EVENTS.CALL_FINISH, { duration_ms: Date.now() - startedAt, ...outcome }),
  };
}
