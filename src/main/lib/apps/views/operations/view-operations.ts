import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import {
  type HostCapability,
  hostCapabilityName,
} from '#shared/apps/descriptors/host-capabilities.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { AppManifest } from '#shared/apps/manifest.ts';
import {
  appPermissions,
  type AppTrustLevel,
  isExposedTo,
  legacyChatPermissions,
} from '#shared/apps/permissions.ts';
import type { ViewOrigin } from '#shared/apps/views.ts';
import { normalizeApplicationPermissions } from '../../packages/manifest/capabilities.ts';

/** The document of a view that asks the host for something. */
export interface ViewCaller {
  readonly scope: AppScope;
  readonly appVersion: string;
  readonly trustLevel: AppTrustLevel;
  /** What the view may call, as `listUiIntrinsics` returns it. */
  readonly uiCapabilities: readonly string[];
  readonly identityGeneration: number;
  readonly routingSessionId: string;
  readonly origin: ViewOrigin;
  /** What the view was opened with. */
  readonly input?: unknown;
  /** The conversation beside the view. */
  readonly subChatId?: string;
  /** Throws once the document is no longer the current one. */
  readonly assertCurrent: () => void;
  readonly signal: AbortSignal;
}

type CapabilityFacts = Omit<HostCapability, 'input' | 'result'>;

/** An operation of the host that views can call. */
export interface ViewOperation extends CapabilityFacts {
  readonly run: (caller: ViewCaller, input: unknown) => Promise<unknown>;
}

/** Defines an operation that every view may call, unless `exposure` says otherwise. */
export function defineViewOperation<Input extends z.ZodType>(
  name: string,
  input: Input,
  run: (caller: ViewCaller, input: z.output<Input>) => unknown,
  exposure: CapabilityFacts['exposure'] = 'public',
): ViewOperation {
  const path = name.split('.');
  return {
    apiPath: path.slice(0, -1),
    operation: path.at(-1)!,
    grant: 'intrinsic',
    environments: ['ui'],
    exposure,
    async run(caller, given) {
      const { data, error } = input.safeParse(given ?? {});
      if (error) throw new AgentCapabilityError('INVALID_INPUT', z.prettifyError(error));
      return run(caller, data);
    },
  };
}

/** Answers what views ask of the host itself, and not of their application. */
export class ViewOperations {
  readonly #operations: ReadonlyMap<string, ViewOperation>;

  constructor(operations: readonly ViewOperation[]) {
    this.#operations = new Map(
      operations.map((operation) => [hostCapabilityName(operation), operation]),
    );
  }

  get catalog(): readonly CapabilityFacts[] {
    return [...this.#operations.values()];
  }

  has(name: string): boolean {
    return this.#operations.has(name);
  }

  async invoke(name: string, caller: ViewCaller, input: unknown): Promise<unknown> {
    caller.assertCurrent();
    const operation = this.#operations.get(name);
    if (!operation || !caller.uiCapabilities.includes(name)) {
      throw new AgentCapabilityError('PERMISSION_DENIED', `The View may not call ${name}`);
    }
    const result = await operation.run(caller, input);
    caller.assertCurrent();
    return result ?? null;
  }
}

/** The operations of the conversation that views of format 2 may always use. */
const legacyChatIntrinsics = [
  'chat.getInfo',
  'chat.getWorkspace',
  'chat.setActiveSession',
  'chat.clearActiveSession',
  'chat.setAgentDockWidth',
];

/** Returns the names of all that the views of an application may call. */
export function listUiIntrinsics(
  { manifestVersion, permissions }: Pick<AppManifest, 'manifestVersion' | 'permissions'>,
  trustLevel: AppTrustLevel,
  catalog: readonly CapabilityFacts[],
): readonly string[] {
  const isLegacy = manifestVersion === 2;
  const kind = 'nuvikwork-app';
  const granted = normalizeApplicationPermissions(permissions, trustLevel, kind, isLegacy).filter(
    (name) => {
      if (isLegacy && legacyChatPermissions.includes(name)) return name === 'chat.input.write';
      const permission = appPermissions[name];
      return permission?.kind !== 'configuration' && permission?.environments.includes('ui');
    },
  );
  const intrinsic = catalog.filter(
    ({ grant, environments, exposure }) =>
      grant === 'intrinsic' && environments.includes('ui') && isExposedTo(trustLevel, exposure),
  );
  return Object.freeze([
    ...(isLegacy ? legacyChatIntrinsics : []),
    ...granted,
    ...intrinsic.map(hostCapabilityName),
  ]);
}
