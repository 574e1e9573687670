import { safeDecodeParameters } from '#main/lib/data/settings/secret-parameters.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import type { OwnKeyModel } from '#platform/agent-sdk/options.ts';
import type { Secrets } from '#platform/shell/api.ts';
import type { BackgroundModel } from '#shared/background-tasks.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { modelApiFormatSchema } from '#shared/model-api/model-api-format.ts';
import type { CustomModel } from '#shared/models/model-list.ts';
import { requireHarnessCapabilities } from '../models/harness-capabilities.ts';
import { ownServerTimeouts } from '../model-connections/own-server-timeouts.ts';
import type { CustomModelSource } from '../models/custom-model-source.ts';
import type { ResolvedModelRoute } from '../models/model-routes.ts';
import { ModelCatalogError } from '../models/model-catalog-error.ts';
import { getByokCustomModel, listByokCustomModels } from './custom-model-store.ts';
import type { CustomModelRow } from './schema.ts';

export interface CustomModelDeps {
  getSecrets: () => Pick<Secrets, 'encrypt' | 'decrypt'>;
  /** The network runtime's `fetch`, which applies the proxy and the trusted certificates. */
  fetch: typeof globalThis.fetch;
  /** Returns false for a server that the organisation does not allow. */
  isEndpointAllowed: (address: string) => boolean;
  /** Where to look for model servers on this computer. */
  localPorts?: readonly number[];
  log: CategoryLogger;
}

/** Offers the stored own-key models to the catalogue, and connects their routes to their servers. */
export class ConfiguredModels implements CustomModelSource {
  readonly #deps: CustomModelDeps;

  constructor(deps: CustomModelDeps) {
    this.#deps = deps;
  }

  list(): CustomModel[] {
    return listByokCustomModels()
      .filter((row) => this.#isAllowed(row))
      .map((row) => rowToConfiguredModel(row, this.#deps.getSecrets()));
  }

  resolveRoute({
    snapshot,
    modelKey,
    harness = 'dovri-cli',
  }: Parameters<CustomModelSource['resolveRoute']>[0]): ResolvedModelRoute | undefined {
    const row = getByokCustomModel(modelKey);
    if (!row || !this.#isAllowed(row)) return undefined;
    const apiProtocol = apiFormatOf(row);
    if (!requireHarnessCapabilities(harness).protocols.includes(apiProtocol)) {
      const reason = `${harness} does not speak ${apiProtocol}`;
      throw new ModelCatalogError('model_route_harness_incompatible', reason);
    }
    const { maxInputTokens: contextWindow, maxOutputTokens } = row;
    return {
      modeKey: row.key,
      harness,
      ...(harness !== 'dovri-cli' && { engineId: harness }),
      modelId: row.model,
      apiProtocol,
      limits: { contextWindow, maxInputTokens: contextWindow - maxOutputTokens, maxOutputTokens },
      catalogVersion: snapshot.catalogVersion,
      catalogScopeId: snapshot.scope.scopeId,
      routeSource: 'local-byok',
      catalogSource: 'local-byok',
      resolvedAt: new Date().toISOString(),
    };
  }

  connect(modelKey: string): OwnKeyModel | undefined {
    const payload = this.resolveByokCustomModelPayload(modelKey);
    if (!payload) return undefined;
    const fetch: typeof globalThis.fetch = (input, init) =>
      this.#deps.fetch(input, { ...init, ...ownServerTimeouts } as RequestInit);
    return { payload, fetch, language: getLanguage() };
  }

  /**
   * Returns undefined if the model is gone, its server has been forbidden since, or its key cannot be decrypted. A
   * keyless server has an empty key.
   */
  resolveByokCustomModelPayload(modelKey: string): OwnKeyModel['payload'] | undefined {
    const row = getByokCustomModel(modelKey);
    if (!row || !this.#isAllowed(row)) return undefined;
    const { api_key } = safeDecodeParameters(row.encryptedParameters, this.#deps.getSecrets());
    if (api_key === undefined) {
      this.#deps.log.warn('BYOK custom model missing api_key', { modelKey });
      return undefined;
    }
    const { model, url, style } = row;
    return {
      provider: providerOf(row),
      api_key,
      model,
      ...(url && { url }),
      ...(style && { style }),
    };
  }

  /** Returns what another program needs in order to use the model, with its API key. */
  readForBackgroundTasks(modelKey: string): BackgroundModel | undefined {
    const row = getByokCustomModel(modelKey);
    const { url, api_key: apiKey } = this.resolveByokCustomModelPayload(modelKey) ?? {};
    if (!row || !url || apiKey === undefined) return undefined;
    return {
      key: modelKey,
      address: url,
      apiKey,
      format: apiFormatOf(row),
      model: row.model,
      contextWindow: row.maxInputTokens,
      maxOutputTokens: row.maxOutputTokens,
      readsImages: row.isVl,
      isReasoning: row.isReasoning,
    };
  }

  #isAllowed({ url }: CustomModelRow): boolean {
    return !url || this.#deps.isEndpointAllowed(url);
  }
}

/** Returns the record that pages may see: it has the names of the secrets but never their values. */
function rowToConfiguredModel(row: CustomModelRow, secrets: Pick<Secrets, 'decrypt'>): CustomModel {
  return {
    key: row.key,
    byokModelKey: row.key,
    displayName: row.displayName,
    provider: providerOf(row),
    format: formatOf(row),
    model: row.model,
    isVl: row.isVl,
    isReasoning: row.isReasoning,
    maxInputTokens: row.maxInputTokens,
    maxOutputTokens: row.maxOutputTokens,
    extraParams: row.extraParams,
    parameterKeys: Object.keys(safeDecodeParameters(row.encryptedParameters, secrets)),
  };
}

/** Returns the row's wire format. An unknown one is treated as Chat Completions, which most servers speak. */
export function apiFormatOf(row: CustomModelRow) {
  return modelApiFormatSchema.catch('openai').parse(formatOf(row));
}

function providerOf({ provider, style, format }: CustomModelRow): string {
  return provider ?? style ?? format ?? 'openai';
}

function formatOf({ format, style }: CustomModelRow): string {
  return format ?? style ?? 'openai';
}
