import type { DeskContribution } from '#renderer/platform/app-views/module-state.ts';
import type { Dispose } from '#shared/async/disposable.ts';

export interface PrepareOptions {
  readonly signal?: AbortSignal;
  /** Called with a number from 0 to 100. */
  readonly onProgress?: (percent: number) => void;
}

/** What has to be present and enabled before a task can be opened with it. */
export interface AppTargetBinding {
  readonly providerType: string;
  readonly appId: string;
  readonly displayName: string;
  readonly preparation: 'ready' | 'enable-required' | 'install-required';
  /** Selects the dialog that asks for the installation, and says what it offers. */
  readonly confirmation?: { readonly type: string; readonly payload: unknown };
  /** Fetches what `prepare` needs while the user decides. Disposing it drops that. */
  readonly stage?: () => Dispose;
  /** Enables or installs the target. Returns what stands beside the task, or the workbench that it works with. */
  readonly prepare: (options?: PrepareOptions) => Promise<PreparedTarget>;
}

interface PreparedTarget {
  readonly deskComponent?: DeskContribution;
  readonly workbenchId?: string;
}

export type ProviderResult =
  | { readonly type: 'matched'; readonly binding: AppTargetBinding }
  /** "unavailable" means that the provider cannot tell now. */
  | { readonly type: 'fallback' | 'unavailable' | 'not-found' };

export interface AppTargetProvider {
  readonly type: string;
  readonly resolve: (targetId: string) => Promise<ProviderResult>;
}

export type AppTargetResolution =
  | { readonly type: 'resolved'; readonly binding: AppTargetBinding }
  | { readonly type: 'ambiguous' | 'unavailable' | 'fallback' | 'not-found' };

/** Finds out which provider knows a target. */
export class AppTargetResolver {
  #providers: readonly AppTargetProvider[];

  constructor(providers: readonly AppTargetProvider[] = []) {
    this.#providers = providers;
  }

  register(provider: AppTargetProvider): Dispose {
    this.#providers = [...this.#providers, provider];
    let isRegistered = true;
    return () => {
      const index = this.#providers.indexOf(provider);
      if (isRegistered && index >= 0) this.#providers = this.#providers.toSpliced(index, 1);
      isRegistered = false;
    };
  }

  async resolve(targetId: string, type?: string): Promise<AppTargetResolution> {
    const asked = this.#providers.filter((each) => type === undefined || each.type === type);
    const results = await Promise.all(
      asked.map(async (provider): Promise<ProviderResult> => {
        try {
          return await provider.resolve(targetId);
        } catch {
          return { type: 'unavailable' };
        }
      }),
    );
    const bindings = results.flatMap((result) =>
      result.type === 'matched' ? [result.binding] : [],
    );
    const has = (wanted: ProviderResult['type']): boolean =>
      results.some((result) => result.type === wanted);
    const [binding] = bindings;
    if (bindings.length > 1) return { type: 'ambiguous' };
    // The provider that cannot answer may be the one that owns the target.
    if (has('unavailable')) return { type: 'unavailable' };
    if (binding) return { type: 'resolved', binding };
    return { type: has('fallback') ? 'fallback' : 'not-found' };
  }
}
