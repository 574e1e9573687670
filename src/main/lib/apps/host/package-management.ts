import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { appPermissions, isExposedTo, PACKAGES_PERMISSION } from '#shared/apps/permissions.ts';
import type {
  NkappPackageManagementService,
  PackageCaller,
} from '../packages/management/package-management.ts';
import { resolveTrustLevel } from '../packages/signatures/origin-verification.ts';
import type { InstalledApp } from './installed-app.ts';
import type { AppCapability } from './runtime-source.ts';

interface CallContext {
  readonly caller: PackageCaller;
  readonly signal?: AbortSignal;
}
interface ManagementContext extends CallContext {
  readonly sdkVersion?: string;
  readonly assertCurrent?: () => void;
}

/** Installs and removes applications on behalf of an application that is allowed to. */
export interface AppPackageManagement {
  listInstalled: (context: ManagementContext) => Promise<readonly unknown[]>;
  stageArchive: (input: unknown, context: ManagementContext) => Promise<unknown>;
  installStaged: (input: unknown, context: ManagementContext) => Promise<unknown>;
  discardStaged: (token: string, context: ManagementContext) => Promise<unknown>;
  uninstall: (appId: string, context: ManagementContext) => Promise<unknown>;
}

type Provider = ReturnType<AppPackageManagementBinding['forSdk']>;

/** Connects the capability "packages" with the service that comes with the package store. */
export class AppPackageManagementBinding {
  #service: AppPackageManagement | undefined;
  readonly provider: Provider = this.forSdk();

  bind(service: AppPackageManagement): void {
    if (this.#service && this.#service !== service) {
      throw new Error('NKAPP package management capability is already bound');
    }
    this.#service = service;
  }

  unbind(service: AppPackageManagement): void {
    if (this.#service === service) this.#service = undefined;
  }

  /** Returns the operations as an application with this version of the SDK calls them. */
  forSdk(sdkVersion?: string, assertCurrent?: () => void) {
    const call = async <Result>(
      context: CallContext,
      work: (service: AppPackageManagement, context: ManagementContext) => Promise<Result>,
    ): Promise<Result> => {
      if (!this.#service) throw new Error('NKAPP package management capability is not ready');
      return work(this.#service, { ...context, sdkVersion, assertCurrent });
    };
    return Object.freeze({
      listInstalled: (_input: unknown, context: CallContext) =>
        call(context, async (service, full) => ({ apps: await service.listInstalled(full) })),
      stageArchive: (input: unknown, context: CallContext) =>
        call(context, (service, full) => service.stageArchive(input, full)),
      installStaged: (input: unknown, context: CallContext) =>
        call(context, (service, full) => service.installStaged(input, full)),
      discardStaged: ({ token }: { readonly token: string }, context: CallContext) =>
        call(context, (service, full) => service.discardStaged(token, full)),
      uninstall: ({ appId }: { readonly appId: string }, context: CallContext) =>
        call(context, (service, full) => service.uninstall(appId, full)),
    });
  }
}

const archiveSchema = z.strictObject({ fileName: z.string(), contentBase64: z.string() });
const installationSchema = z.strictObject({
  token: z.string(),
  conflictStrategy: z.enum(['replace', 'abort']),
});
const tokenSchema = z.strictObject({ token: z.string() });
const applicationSchema = z.strictObject({ appId: z.string() });

/** Returns the package management as applications may use it. */
export function toAppPackageManagement(
  service: NkappPackageManagementService,
): AppPackageManagement {
  return {
    listInstalled: ({ caller }) => service.listInstalled(caller),
    async stageArchive(input, { caller, signal }) {
      const staged = await service.stageArchive(caller, archiveSchema.parse(input), signal);
      const { token, package: identity, archiveSha256 } = staged;
      return { token, package: identity, archiveSha256 };
    },
    installStaged: (input, { caller, signal, assertCurrent }) =>
      service.installStaged(
        caller,
        {
          ...installationSchema.parse(input),
          channel: 'market',
          beforeCommit: () => assertCurrent?.(),
        },
        signal,
      ),
    discardStaged: (token, { caller }) => service.discardStaged(caller, token),
    uninstall: (appId, { caller, assertCurrent }) =>
      service.uninstall(caller, appId, { assertCurrent }),
  };
}

interface CapabilityDeps {
  readonly binding: AppPackageManagementBinding;
  readonly identityKey: string;
  /** Tests whether exactly this version of the application is installed. */
  readonly isCurrent: (app: InstalledApp) => boolean;
}

/** Serves the capability "packages", with which applications of the maker manage others. */
export function createPackageCapability({
  binding,
  identityKey,
  isCurrent,
}: CapabilityDeps): AppCapability {
  return async (app, operation, payload, { signal }) => {
    const { appId, manifest, originVerification } = app;
    const trustLevel = resolveTrustLevel(appId, originVerification);
    const { exposure } = appPermissions[PACKAGES_PERMISSION]!;
    if (!manifest.permissions.includes(PACKAGES_PERMISSION) || !isExposedTo(trustLevel, exposure)) {
      const message = `This needs the permission "${PACKAGES_PERMISSION}"`;
      throw new AgentCapabilityError('PERMISSION_DENIED', message);
    }
    const provider = binding.forSdk(manifest.runtime.minVersion, () => {
      if (isCurrent(app)) return;
      throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The application has changed');
    });
    const context = { caller: { identityKey, appId }, signal };
    switch (operation) {
      case 'listInstalled':
      case 'stageArchive':
      case 'installStaged':
        return provider[operation](payload, context);
      case 'discardStaged':
        return provider.discardStaged(tokenSchema.parse(payload), context);
      case 'uninstall':
        return provider.uninstall(applicationSchema.parse(payload), context);
      default: {
        const message = `Unknown request: packages.${operation}`;
        throw new AgentCapabilityError('OPERATION_NOT_SUPPORTED', message);
      }
    }
  };
}
