import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { writeTransaction } from '#main/lib/data/db/database.ts';
import { modelLevelSetting } from '#main/lib/data/settings/model-preferences.ts';
import {
  encodeParameter,
  safeDecodeParameters,
} from '#main/lib/data/settings/secret-parameters.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { t } from '#main/lib/desktop/language.ts';
import { errorCode } from '#shared/errors.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import type {
  CustomModelInput,
  CustomModelServer,
  LocalModelServer,
  ModelValidationFailure,
  SaveCustomModelResult,
  SavedCustomModel,
  ServerModels,
} from '#shared/models/custom-models.ts';
import { createOwnKeyModelKey } from '../models/custom-model-source.ts';
import { checkModel } from './check-model.ts';
import { apiFormatOf, type CustomModelDeps } from './configured-models.ts';
import {
  deleteByokCustomModel,
  getByokCustomModel,
  insertByokCustomModel,
  listByokCustomModels,
  updateByokCustomModel,
} from './custom-model-store.ts';
import type { CustomModelRow } from './schema.ts';
import { findLocalServers, usualPorts } from './local-servers.ts';
import { normalizeServerAddress, requestServerModels, type ServerAccess } from './server-checks.ts';

/** Adds, edits and removes the signed-in user's own-key models. No method returns an API key. */
export class CustomModelService {
  readonly #deps: CustomModelDeps;

  constructor(deps: CustomModelDeps) {
    this.#deps = deps;
  }

  list(): SavedCustomModel[] {
    return listByokCustomModels().map((row) => ({
      key: row.key,
      address: row.url ?? '',
      model: row.model,
      format: apiFormatOf(row),
      contextWindow: row.maxInputTokens,
      isVl: row.isVl,
      isReasoning: row.isReasoning,
      hasApiKey: this.#readApiKey(row) !== '',
    }));
  }

  /** Returns the names of the models that a server offers, or why it cannot be used. */
  async listServerModels(input: CustomModelServer): Promise<ServerModels | ModelValidationFailure> {
    const server = this.#resolveServer(input);
    if ('code' in server) return server;
    const listed = await requestServerModels(server);
    return 'code' in listed ? listed : { names: listed.map(({ id }) => id) };
  }

  /** Returns the model servers that run on this computer. */
  async findLocalServers(signal?: AbortSignal): Promise<LocalModelServer[]> {
    const { fetch, isEndpointAllowed, localPorts = usualPorts } = this.#deps;
    const found = await findLocalServers(localPorts, fetch, signal);
    return found.filter(({ address }) => isEndpointAllowed(address));
  }

  /** Tries the model and stores it only if it answers. The user's first model becomes their default. */
  async save(input: CustomModelInput, signal?: AbortSignal): Promise<SaveCustomModelResult> {
    const scope = requireChatIdentityScope();
    const server = this.#resolveServer(input);
    if ('code' in server) return server;
    const checked = findMissingField(server, input) ?? (await checkModel(server, input, signal));
    assertLocalIdentityScope(scope);
    if ('code' in checked) {
      this.#deps.log.info('Own-key model was not saved', { code: checked.code });
      return checked;
    }
    try {
      return writeTransaction(() => this.#store(server, { ...input, ...checked }));
    } catch (error) {
      this.#deps.log.warn('Failed to store an own-key model', { code: errorCode(error) });
      return { code: 'STORAGE_ERROR' };
    }
  }

  /** Removes the model. If it was the default, another own-key model or else the catalogue's takes over. */
  delete(key: string): void {
    writeTransaction(() => {
      deleteByokCustomModel(key);
      if (getSetting(modelLevelSetting) !== key) return;
      setSetting(modelLevelSetting, listByokCustomModels()[0]?.key ?? null);
    });
  }

  #resolveServer(input: CustomModelServer): ServerAccess | ModelValidationFailure {
    const { fetch, isEndpointAllowed } = this.#deps;
    const url = normalizeServerAddress(input.address);
    if (!url) return { code: 'ENDPOINT_UNREACHABLE', detail: t('customModels.addressInvalid') };
    if (!isEndpointAllowed(url)) {
      return { code: 'VALIDATION_FAILED', detail: t('customModels.addressForbidden') };
    }
    const apiKey = input.apiKey || this.#readKeptApiKey(input.key, url);
    // An HTTP header cannot carry other characters, and the error would quote the key.
    if (/[^ -~]/.test(apiKey)) return { code: 'API_KEY_INVALID' };
    return { url, format: input.format, apiKey, fetch };
  }

  /** Returns the stored key only for the server that it was entered for, so that an edit cannot leak it. */
  #readKeptApiKey(key: string | undefined, url: string): string {
    const row = key === undefined ? undefined : getByokCustomModel(key);
    return row?.url && new URL(row.url).origin === new URL(url).origin ? this.#readApiKey(row) : '';
  }

  #readApiKey({ encryptedParameters }: CustomModelRow): string {
    return safeDecodeParameters(encryptedParameters, this.#deps.getSecrets()).api_key ?? '';
  }

  #store({ url, apiKey }: ServerAccess, input: CustomModelInput): SaveCustomModelResult {
    const { model, format, contextWindow, isVl, isReasoning } = input;
    const parameters = { api_key: encodeParameter(apiKey, this.#deps.getSecrets()) };
    const fields = {
      displayName: model,
      model,
      url,
      format,
      isVl,
      isReasoning,
      maxInputTokens: contextWindow,
      // Reasoning counts as output, so it needs a higher limit.
      maxOutputTokens: Math.min(isReasoning ? 32_000 : 8192, Math.floor(contextWindow / 4)),
      encryptedParameters: JSON.stringify(parameters),
    };
    if (input.key !== undefined) {
      const isUpdated = updateByokCustomModel(input.key, fields);
      return isUpdated ? { key: input.key } : { code: 'STORAGE_ERROR' };
    }
    const key = createOwnKeyModelKey();
    if (listByokCustomModels().length === 0) setSetting(modelLevelSetting, key);
    insertByokCustomModel(key, fields);
    return { key };
  }
}

function findMissingField(
  { url, apiKey }: ServerAccess,
  { model }: CustomModelInput,
): ModelValidationFailure | undefined {
  if (!apiKey && !isLoopbackHost(new URL(url).hostname)) return { code: 'API_KEY_REQUIRED' };
  return model ? undefined : { code: 'MODEL_REQUIRED' };
}
