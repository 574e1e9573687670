import { readFile } from 'node:fs/promises';
import { createAgentApi, isConflict } from './agent.ts';
import { createRequests, observeConfiguration, watchActivities } from './requests.ts';

interface SdkHost {
  callCapability: (capability: string, operation: string, payload: unknown) => Promise<unknown>;
  log: (
    level: 'debug' | 'info' | 'warn' | 'error',
    message: string,
    fields?: Readonly<Record<string, unknown>>,
  ) => void;
}

type Listener = (value: unknown) => void;

/** What a record's reader and writer agree on. */
interface StoredRecord {
  value: unknown;
  revision: number;
}

/** The names of an interface in `nuvikwork.d.ts`. Application code is checked against the types there. */
type Offered<Api> = {
  readonly [Name in keyof Api]: Api[Name] extends (...args: never[]) => unknown
    ? (...args: never[]) => unknown
    : Offered<Api[Name]>;
};

/** Returns the object with which the code of an application reaches the host. `nuvikwork.d.ts` describes it. */
export function createSdk({ callCapability, log }: SdkHost): {
  api: Offered<NuvikWork.Worker>;
  dispatchChange: (change: { key: string; value: unknown }) => null;
  dispatchSettings: (values: unknown) => null;
  dispatchActiveSession: (session: unknown) => null;
  dispatchConversation: (change: unknown) => null;
} {
  const listeners = new Map<string, Listener[]>();
  const settingsListeners: Listener[] = [];
  const sessionListeners: Listener[] = [];
  const conversationListeners: Listener[] = [];
  const read = async (key: string): Promise<StoredRecord> =>
    (await callCapability('data', 'read', { key })) as StoredRecord;

  const data = {
    read: async (key: string) => (await read(key)).value ?? undefined,
    async update(key: string, change: (value: unknown) => unknown): Promise<unknown> {
      for (;;) {
        const { value, revision } = await read(key);
        const next = change(value ?? undefined);
        try {
          await callCapability('data', 'write', { key, value: next, expectedRevision: revision });
          return next;
        } catch (error) {
          if (!isConflict(error)) throw error;
        }
      }
    },
    onChange(key: string, listener: Listener): void {
      listeners.set(key, [...(listeners.get(key) ?? []), listener]);
    },
  };

  const settings = {
    /** Returns what the user has set, by the keys of the manifest. */
    read: () => callCapability('settings', 'read', {}),
    onChange: (listener: Listener) => void settingsListeners.push(listener),
  };

  const api = {
    agent: createAgentApi(callCapability, {
      onActiveSession: (listener) => void sessionListeners.push(listener),
      onConversationChange: (listener) => void conversationListeners.push(listener),
    }),
    data: Object.freeze(data),
    settings: Object.freeze(settings),
    emit: (event: string, payload: unknown) => callCapability('views', 'emit', { event, payload }),
    views: createRequests(callCapability, 'views', ['open', 'close', 'presentation']),
    surfaces: Object.freeze({
      show: (id: string) => callCapability('surfaces', 'show', { id }),
      hide: (id: string) => callCapability('surfaces', 'hide', { id }),
    }),
    activities: Object.freeze({
      ...createRequests(callCapability, 'activities', [
        'submit',
        'stop',
        'open',
        'dismiss',
      ] as const),
      watch: (options: { previews?: boolean } = {}) => watchActivities(callCapability, options),
    }),
    configuration: Object.freeze({
      read: (query: object) => callCapability('configuration', 'read', query),
      observe: (query: { namespace: string; keys: string[] }) =>
        observeConfiguration(callCapability, query),
    }),
    builds: createRequests(callCapability, 'builds', [
      'start',
      'retrieve',
      'install',
      'installation',
      'openInstalled',
      'openPreview',
      'readPreviewLog',
    ]),
    connectors: createRequests(callCapability, 'connectors', [
      'list',
      'listCommandLineTools',
      'save',
      'remove',
    ]),
    packages: createRequests(callCapability, 'packages', [
      'listInstalled',
      'stageArchive',
      'installStaged',
      'discardStaged',
      'uninstall',
    ]),
    readAsset: (path: string) => readFile(new URL(path, 'file:///app/'), 'utf8'),
    log: Object.freeze({
      info: (message: string, fields?: Readonly<Record<string, unknown>>) =>
        log('info', message, fields),
      warn: (message: string, fields?: Readonly<Record<string, unknown>>) =>
        log('warn', message, fields),
      error: (message: string, fields?: Readonly<Record<string, unknown>>) =>
        log('error', message, fields),
      /** Returns the application's own entries. */
      read: (query: object = {}) => callCapability('logs', 'read', query),
    }),
  };
  return {
    api: Object.freeze(api),
    dispatchChange({ key, value }) {
      for (const listener of listeners.get(key) ?? []) listener(value);
      return null;
    },
    dispatchSettings(values) {
      for (const listener of settingsListeners) listener(values);
      return null;
    },
    dispatchActiveSession(session) {
      for (const listener of sessionListeners) listener(session);
      return null;
    },
    dispatchConversation(change) {
      for (const listener of conversationListeners) listener(change);
      return null;
    },
  };
}
