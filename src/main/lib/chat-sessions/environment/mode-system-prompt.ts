import * as z from 'zod';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { downloadMtConfig } from '#main/lib/remote-config/app-modes/mt-config.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { DeploymentEnvironment } from '#shared/profile/deployments.ts';
import type { RuntimeMode } from '#shared/profile/runtime-modes.ts';

const refreshIntervalMs = 10 * 60_000;
/** Applies after a failure, as long as no text is known. */
const retryIntervalMs = 60_000;

interface ModeSystemPromptSnapshot {
  modeId: string;
  sourceId: string;
  url: string;
}

interface Deps {
  /** Each source extracts the prompt from the document that it publishes. */
  sources: Readonly<Record<string, (document: string) => string>>;
  listModes: () => readonly Pick<RuntimeMode, 'id' | 'agentCustomization'>[];
  getEnvironment: () => DeploymentEnvironment;
  fetch: typeof fetch;
  now: () => number;
  log: CategoryLogger;
}

/** Fetches and keeps the instructions that an app mode adds to the system prompt. */
export class ModeSystemPromptSourceController {
  readonly #deps: Deps;
  readonly #byUrl = new Map<string, { refreshAt: number; text: Promise<string | undefined> }>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getSnapshot(modeId: string): ModeSystemPromptSnapshot | undefined {
    const mode = this.#deps.listModes().find(({ id }) => id === modeId);
    const prompt = mode?.agentCustomization?.systemPrompt;
    if (!prompt) return undefined;
    const url = (this.#deps.getEnvironment() === 'test' && prompt.devUrl) || prompt.url;
    return { modeId, sourceId: prompt.source, url };
  }

  /** Returns the last text that was fetched, if any. Waits for the network only if there is none. Never rejects. */
  async getSystemPrompt(modeId: string): Promise<string | undefined> {
    const snapshot = this.getSnapshot(modeId);
    if (!snapshot) return undefined;
    const now = this.#deps.now();
    const known = this.#byUrl.get(snapshot.url);
    if (known && now < known.refreshAt) return known.text;
    const text = this.#download(snapshot).then((fetched) => fetched ?? known?.text);
    const entry = { refreshAt: now + refreshIntervalMs, text };
    this.#byUrl.set(snapshot.url, entry);
    const current = (await known?.text) ?? (await text);
    if (current === undefined) entry.refreshAt = now + retryIntervalMs;
    return current;
  }

  async #download({
    modeId,
    sourceId,
    url,
  }: ModeSystemPromptSnapshot): Promise<string | undefined> {
    const { sources, fetch, log } = this.#deps;
    try {
      const read = sources[sourceId];
      if (!read) throw new Error(`Unknown source "${sourceId}"`);
      return read(await downloadMtConfig(url, fetch));
    } catch (error) {
      log.warn('Failed to fetch the system prompt of a mode', {
        modeId,
        error: errorMessage(error),
      });
      return undefined;
    }
  }
}

const jsonDocumentSchema = z.object({ systemPrompt: z.string().trim().min(1) });

let controller: ModeSystemPromptSourceController | undefined;

export function getModeSystemPromptSourceController(): ModeSystemPromptSourceController {
  controller ??= new ModeSystemPromptSourceController({
    sources: { mtJson: (document) => jsonDocumentSchema.parse(JSON.parse(document)).systemPrompt },
    listModes: () => AppProfile.runtimeModes,
    getEnvironment: () => getServiceEndpoints().getDeploymentEnvironment(),
    fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
    now: Date.now,
    log: createCategoryLogger('ModeSystemPrompt'),
  });
  return controller;
}
