import path from 'node:path';
import * as z from 'zod';
import {
  encodeParameter,
  safeDecodeParameters,
} from '#main/lib/data/settings/secret-parameters.ts';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import type { Secrets } from '#platform/shell/api.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppManifest } from '#shared/apps/manifest.ts';
import {
  acceptSettingValue,
  type AppSetting,
  type AppSettingAnswer,
  type AppSettingValue,
} from '#shared/apps/settings.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { isPlainRecord } from '#shared/json.ts';

const storedSchema = z.object({
  values: z.record(z.string(), z.json()),
  /** Holds the passwords, encrypted. */
  secrets: z.record(z.string(), z.json()),
  /** The installation to which the user has given them. Another application can have the same id. */
  installationId: z.string().optional(),
});
type StoredSettings = z.infer<typeof storedSchema>;

interface AppWithSettings {
  readonly appId: string;
  readonly installationId: string;
  readonly manifest: Pick<AppManifest, 'settings'>;
}

interface Deps {
  /** Holds a folder of data for each application of the identity. */
  readonly dataDirectory: string;
  readonly getSecrets: () => Secrets;
  /** Called after the user has changed a setting. */
  readonly onChanged: (appId: string, values: Readonly<Record<string, AppSettingValue>>) => void;
}

/** What the user has set for the applications of one identity. An application reads its own settings. */
export class AppSettings {
  readonly #deps: Deps;
  readonly #files = new Map<string, JsonStateFile<StoredSettings>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Serves the capability "settings" of application code. */
  async handle(app: AppWithSettings, operation: string): Promise<unknown> {
    if (operation === 'read') return this.read(app);
    throw new AgentCapabilityError('INVALID_REQUEST', `Unknown request: settings.${operation}`);
  }

  /** Returns the value of each setting. What an update no longer allows gives way to the default. */
  async read(app: AppWithSettings): Promise<Record<string, AppSettingValue>> {
    if (!app.manifest.settings?.length) return {};
    return this.#valuesOf(app, await this.#fileOf(app.appId).read());
  }

  #valuesOf(
    app: AppWithSettings,
    { values, ...stored }: StoredSettings,
  ): Record<string, AppSettingValue> {
    const { settings = [] } = app.manifest;
    const secrets = secretsOf(app, stored);
    const hasSecrets = Object.keys(secrets).length > 0;
    const passwords = hasSecrets
      ? safeDecodeParameters(JSON.stringify(secrets), this.#deps.getSecrets())
      : {};
    return Object.fromEntries(
      settings.map((field) => {
        const { [field.key]: stored } = field.type === 'password' ? passwords : values;
        return [field.key, acceptSettingValue(field, stored) ?? field.default];
      }),
    );
  }

  /** Returns the settings as the user sees them. */
  async list(app: AppWithSettings): Promise<AppSetting[]> {
    const values = await this.read(app);
    return (app.manifest.settings ?? []).map((field) => {
      const { [field.key]: value } = values;
      return field.type === 'password' ? { field, isSet: value !== '' } : { field, value };
    });
  }

  async change(app: AppWithSettings, key: string, value: unknown): Promise<AppSettingAnswer> {
    const field = app.manifest.settings?.find((each) => each.key === key);
    const next = field && acceptSettingValue(field, value);
    if (next === undefined) return { accepted: false };
    let isChanged = false;
    // Another window may be changing a setting too.
    const stored = await this.#fileOf(app.appId).update((state) => {
      const { [key]: before } = this.#valuesOf(app, state);
      isChanged = canonicalSettingsJson(next) !== canonicalSettingsJson(before);
      if (!isChanged) return state;
      const { values } = state;
      const { installationId } = app;
      const secrets = secretsOf(app, state);
      if (field?.type !== 'password') {
        return { secrets, installationId, values: { ...values, [key]: z.json().parse(next) } };
      }
      const { [key]: _earlier, ...others } = secrets;
      if (next === '') return { values, installationId, secrets: others };
      const encoded = encodeParameter(String(next), this.#deps.getSecrets());
      return { values, installationId, secrets: { ...others, [key]: { ...encoded } } };
    });
    if (isChanged) this.#deps.onChanged(app.appId, this.#valuesOf(app, stored));
    return { accepted: true };
  }

  #fileOf(appId: string): JsonStateFile<StoredSettings> {
    let file = this.#files.get(appId);
    if (!file) {
      file = new JsonStateFile({
        file: path.join(this.#deps.dataDirectory, appId, 'settings.json'),
        schema: storedSchema,
        initial: () => ({ values: {}, secrets: {} }),
      });
      this.#files.set(appId, file);
    }
    return file;
  }
}

function secretsOf(
  app: AppWithSettings,
  { secrets, installationId = app.installationId }: Omit<StoredSettings, 'values'>,
): StoredSettings['secrets'] {
  return installationId === app.installationId ? secrets : {};
}

/** Returns the text of a settings value. Equal values have equal texts, whatever the order of their members. */
export function canonicalSettingsJson(value: unknown): string {
  return write(value, new Set());
}

function write(value: unknown, parents: Set<unknown>): string {
  const isScalar = value === null || typeof value === 'string' || typeof value === 'boolean';
  if (isScalar || Number.isFinite(value)) return JSON.stringify(value);
  const isList = Array.isArray(value);
  if ((!isList && !isPlainRecord(value)) || parents.has(value)) {
    const message = 'Settings value must be finite JSON without cycles or undefined';
    throw new AgentCapabilityError('INVALID_INPUT', message);
  }
  parents.add(value);
  const text = isList
    ? `[${Array.from(value, (item: unknown) => write(item, parents)).join(',')}]`
    : `{${Object.keys(value)
        .toSorted()
        .map((key) => `${JSON.stringify(key)}:${write(value[key], parents)}`)
        .join(',')}}`;
  parents.delete(value);
  return text;
}

/** Runs an action on the settings of an installed application, as the package lifecycle does. */
type WithSettings = <Result>(
  appId: string,
  action: (settings: AppSettings, app: AppWithSettings) => Promise<Result>,
) => Promise<Result>;

let connected: { readonly withSettings: WithSettings } | undefined;

/** Lets the windows of the active identity change the settings of its applications, until disposed. */
export function connectAppSettings(lifecycle: { readonly withSettings: WithSettings }): Dispose {
  connected = lifecycle;
  return () => {
    if (connected === lifecycle) connected = undefined;
  };
}

export const withAppSettings: WithSettings = async (appId, action) => {
  if (connected) return connected.withSettings(appId, action);
  throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', 'Applications are not available');
};
