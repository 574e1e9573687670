import type { SessionReference } from '#shared/apps/errors.ts';
import type { AppTaskGroup, InstalledAppEntry } from '#shared/apps/views.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import {
  type AppCatalog,
  nkappInstalledDeskComponentCatalog,
  nkappSidebarCatalog,
  type Platform,
} from './app-catalogs.ts';
import { inputBoxRequests, type SendOptions } from './page-requests.ts';
import { capabilityError } from './view-mount-records.ts';

type Check = () => void;
const noCheck: Check = () => undefined;

/** Runs work that belongs to a session, one step at a time. `afterStep` runs after each. */
type SessionWork<Value> = (afterStep: Check) => Promise<Value>;

interface InputBoxCall extends SendOptions {
  readonly serverName: string;
  readonly subChatId: string;
  readonly payload: unknown;
}

/** Lets the agent of an application open its input box, as long as the application stays as it is. */
export function createAgentInputBoxOptions(
  appId: string,
  check: Check = noCheck,
  catalog: Pick<AppCatalog<InstalledAppEntry>, 'read'> = nkappInstalledDeskComponentCatalog,
  requests: Pick<typeof inputBoxRequests, 'send'> = inputBoxRequests,
) {
  const read = () => catalog.read().entries.find((entry) => entry.appId === appId);
  const known = read();
  let isAdmitted = false;
  const assertCurrent = (): void => {
    // Once the input box is open, it belongs to the user.
    if (isAdmitted) return;
    check();
    const entry = read();
    const isSame =
      entry?.enabled === true &&
      entry.available &&
      entry.installationId === known?.installationId &&
      entry.installationRevision === known.installationRevision;
    if (isSame) return;
    throw capabilityError('CAPABILITY_REVOKED', 'Input box application installation changed');
  };
  return {
    async withSession<Value>(work: SessionWork<Value>): Promise<Value> {
      assertCurrent();
      const value = await work(assertCurrent);
      assertCurrent();
      return value;
    },
    request({ serverName, subChatId, payload, ...options }: InputBoxCall): Promise<unknown> {
      return requests.send(
        { kind: 'input-box', serverName, subChatId, payload },
        {
          ...options,
          assertCurrent: () => {
            options.assertCurrent();
            assertCurrent();
          },
          onAdmitted: () => {
            isAdmitted = true;
            options.onAdmitted?.();
          },
        },
      );
    },
  };
}

export interface HostCallContext {
  readonly session?: SessionReference;
  readonly chat?: { readonly id: string };
  readonly file?: unknown;
  readonly [field: string]: unknown;
}

interface SessionIdentities {
  /** Returns the application's session in which a conversation of the user runs. */
  findBoundSession: (chatId: string) => SessionReference | undefined;
  /** Returns the session as the application may know it, with the conversation that it is bound to. */
  resolveIdentity: (
    appId: string,
    session: SessionReference | undefined,
  ) => Promise<(SessionReference & { readonly boundSubChatId?: string }) | undefined>;
}

/** Returns the context of a call with the application's own session in it, or without any. */
export async function captureNkappSessionContext(
  appId: string,
  context: HostCallContext,
  { findBoundSession, resolveIdentity }: SessionIdentities,
): Promise<HostCallContext> {
  const { session: given, chat, ...others } = context;
  const bound = given?.kind !== 'agentDock' && chat ? findBoundSession(chat.id) : undefined;
  const identity = await resolveIdentity(appId, bound ?? given);
  const rest = { ...others, ...(chat && { chat }) };
  if (!identity) {
    if (context.file === undefined) return rest;
    const message = 'The file does not belong to this App Session';
    throw capabilityError('NO_ACTIVE_APP_CONTEXT', message);
  }
  const { kind, sessionId, boundSubChatId } = identity;
  if (kind === 'agentDock' && chat && boundSubChatId !== chat.id) {
    const message = 'Host invocation no longer belongs to its Session';
    throw capabilityError('CAPABILITY_REVOKED', message);
  }
  return { ...rest, session: { kind, sessionId } };
}

interface SidebarSessions {
  readonly isReady: boolean;
  listSidebarSnapshots: () => readonly Pick<AppTaskGroup, 'appId' | 'tasks'>[];
  subscribeSidebar: (listener: () => void) => Dispose;
}

export interface SidebarTasks {
  readonly status: 'unsupported' | 'pending' | 'ready';
  readonly groups: readonly AppTaskGroup[];
}

interface SidebarSources extends Platform {
  /** Returns undefined as long as no application has an agent. */
  getSessions: () => SidebarSessions | undefined;
}

/** Returns the tasks of applications' agents, grouped by application. */
export function readNkappSidebarTasks({ admission, getSessions }: SidebarSources): SidebarTasks {
  if (admission.read() !== 'enabled') return { status: 'unsupported', groups: [] };
  const sessions = getSessions();
  const sidebar = nkappSidebarCatalog.read();
  if (!sessions?.isReady || sidebar.status === 'pending') return { status: 'pending', groups: [] };
  const installed = nkappInstalledDeskComponentCatalog.read().entries;
  const groups = sessions.listSidebarSnapshots().flatMap(({ appId, tasks }): AppTaskGroup[] => {
    const app = installed.find((entry) => entry.appId === appId);
    if (app?.hostIntegration || app?.presentation?.hidden) return [];
    const { name = appId, displayName } = app ?? {};
    const application = sidebar.entries.find((entry) => entry.appId === appId) ?? null;
    const available = app?.enabled === true && app.available;
    return [{ appId, name, ...(displayName && { displayName }), available, application, tasks }];
  });
  return { status: 'ready', groups };
}

/** Calls back at once and whenever `readNkappSidebarTasks` may give something else. */
export function subscribeNkappSidebarTasks(listener: Check, sources: SidebarSources): Dispose {
  let stopSessions: Dispose = noCheck;
  const follow = (): void => {
    // An identity has an agent runtime of its own.
    stopSessions();
    stopSessions = sources.getSessions()?.subscribeSidebar(listener) ?? noCheck;
    listener();
  };
  const stops = [
    nkappInstalledDeskComponentCatalog.subscribe(follow),
    nkappSidebarCatalog.subscribe(follow),
    sources.admission.subscribe(follow),
    sources.identity.subscribe(follow),
  ];
  follow();
  return () => disposeAll([...stops, () => stopSessions()]);
}
