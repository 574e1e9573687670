type CallContext = object & { readonly signal?: AbortSignal };
type ManagementContext = CallContext & {
  readonly sdkVersion?: string;
  readonly assertCurrent?: () => void;
};

/** Installs and removes applications on behalf of an application that is allowed to. */
export interface AppPackageManagement {
  listInstalled: (context: ManagementContext) => Promise<readonly unknown[]>;
  stageArchive: (input: unknown, context: ManagementContext) => Promise<unknown>;
  installStaged: (input: unknown, context: ManagementContext) => Promise<unknown>;
  discardStaged: (token: string, context: ManagementContext) => Promise<unknown>;
  uninstall: (appId: string, context: ManagementContext) => Promise<unknown>;
}

type Provider = ReturnType<AppPackageManagementBinding['forSdk']>;

/** Connects the capability "packages.manage" with the service that comes with the package store. */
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
