import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorName } from '#shared/errors.ts';
import type { PersonaConfig } from '#shared/memory/cloud-records.ts';
import { CloudMemoryError, isOutcomeUnknown } from '../errors.ts';
import type { CloudMemoryService } from './cloud-memory-service.ts';

export interface EditorPersona {
  content: string;
  version: string;
  modifiedAt: number | null;
  safetyCleared?: boolean;
}

interface Deps {
  isEnabled: () => boolean;
  assertConfirmed: () => void;
}

const personaVersionPrefix = 'config:';
const personaByteLimit = 8192;

const log = createCategoryLogger('CloudMemory');

/** Reads and writes the persona that the cloud keeps for the account. */
export class PersonaEditor {
  readonly #service: CloudMemoryService;
  readonly #deps: Deps;

  constructor(service: CloudMemoryService, deps: Deps) {
    this.#service = service;
    this.#deps = deps;
  }

  async read(): Promise<EditorPersona | undefined> {
    const { client, store, lifetime } = this.#service;
    const isEnabled = this.#deps.isEnabled();
    const stored = store.snapshot()?.personaConfig;
    const config = isEnabled ? await client.readPersonaConfig(lifetime) : stored;
    if (config) {
      if (isEnabled) await this.#service.publishPersonaConfig(config);
      return describePersona(config);
    }
    if (stored) throw unavailable();
    const core = await this.#service.refresh(true);
    const file = core.files.find(({ path }) => path === '/SOUL.md');
    const version = this.#service.etag ?? '';
    return file && { content: file.content, version, modifiedAt: file.updated_at };
  }

  async replace(content: string): Promise<PersonaConfig> {
    const { client, lifetime } = this.#service;
    const config = await client.readPersonaConfig(lifetime);
    if (!config) throw unavailable();
    return this.save(content, config.config_version);
  }

  async save(
    content: string,
    configVersion: string,
    beforeSend?: () => void,
  ): Promise<PersonaConfig> {
    if (Buffer.byteLength(content) > personaByteLimit) {
      throw new CloudMemoryError('CAPACITY_EXCEEDED', { status: 400 });
    }
    const config = await this.#send(content, configVersion, beforeSend);
    try {
      await this.#service.publishPersonaConfig(config);
    } catch (error) {
      this.#deps.assertConfirmed();
      log.warn('memory.persona_sync_deferred', { errorName: errorName(error) });
    }
    return config;
  }

  /** A save whose answer was lost counts if the service has the content. */
  async #send(
    content: string,
    configVersion: string,
    beforeSend?: () => void,
  ): Promise<PersonaConfig> {
    const { client, lifetime } = this.#service;
    try {
      return await client.savePersonaConfig(configVersion, content, lifetime, beforeSend);
    } catch (error) {
      if (!isOutcomeUnknown(error)) throw error;
      const stored = await client.readPersonaConfig(lifetime).catch(() => undefined);
      this.#deps.assertConfirmed();
      const persona = stored?.settings.persona;
      if (stored && persona?.initialized && persona.content === content) return stored;
      throw error;
    }
  }
}

function unavailable(): CloudMemoryError {
  return new CloudMemoryError('PERSONA_CONFIG_UNAVAILABLE', { status: 503 });
}

function describePersona({ config_version, settings: { persona } }: PersonaConfig): EditorPersona {
  return {
    content: persona.content,
    version: personaVersionPrefix + config_version,
    modifiedAt: persona.updated_at,
    safetyCleared: persona.safety_cleared,
  };
}
