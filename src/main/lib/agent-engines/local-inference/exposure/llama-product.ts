import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type {
  LocalInferencePhase,
  LocalInferenceSetup,
  SetupControlAction,
} from '#shared/local-inference/setup-state.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { LocalInferenceSettings } from '#shared/profile/schema/services.ts';
import {
  createLocalInferenceProductModelBridge,
  registerLocalInferenceProductModelBridge,
} from '../../model-connections/local-inference.ts';
import { installFolders } from '../artifacts/artifact-paths.ts';
import { LocalInferenceArtifactInstaller } from '../artifacts/installer.ts';
import { modelSourceSchema } from '../artifacts/model-manifest.ts';
import { readModelSource } from '../artifacts/model-source.ts';
import { localBackends } from '../artifacts/types.ts';
import { broadcastModelCatalogRefreshed } from '../../models/catalog-notice.ts';
import { createWindowsDeviceProbe, type DeviceProbe } from '../host/device-probe.ts';
import type { RuntimeEndpoint } from '../server/types.ts';
import { LocalInferenceStandaloneUiService } from '../setup/setup-service.ts';
import type { LocalInferenceStateFile } from '../workflow/state-file.ts';
import type {
  CurrentCheck,
  LocalInferenceProduct,
  LocalInferenceWorkflowState,
  RuntimeSnapshot,
} from '../workflow/types.ts';
import { BUSY_PHASES, type LocalInferenceWorkflow } from '../workflow/workflow.ts';
import {
  createLlamaWorkflow,
  defaultContextSize,
  type LlamaRuntimeOptions,
} from './llama-workflow.ts';
import { createStateFile } from './product-files.ts';
import type { ProductStrategyResolver } from './product-strategies.ts';

export interface LlamaProductDeps {
  dataDirectory: string;
  settings: LocalInferenceSettings;
  fetch?: NetworkFetch;
  deviceProbe?: DeviceProbe;
  runtime?: LlamaRuntimeOptions;
  /** Runs when the model list has changed. */
  onModelChanged?: () => void;
  log?: CategoryLogger;
}

const storedSourceSchema = z.object({ address: z.string(), source: modelSourceSchema });
type StoredSource = z.output<typeof storedSourceSchema>;

const defaultOutputTokens = 8192;

const downloadPhases: readonly LocalInferencePhase[] = [
  'preparing_artifacts',
  'paused',
  'installing_runtime',
];

/** The name under which a profile can list this strategy. */
const strategyName = 'llama-cpp';

export const llamaStrategy: ProductStrategyResolver = {
  async resolve({ exposureAuthorizedByProduct, profile, dataDirectory, onInvalid }) {
    const isListed = profile.productStrategies?.includes(strategyName) ?? true;
    if (!exposureAuthorizedByProduct || !isListed) return undefined;
    const { backend } = profile;
    if (backend !== undefined && !localBackends.some((known) => known === backend)) {
      onInvalid(`The backend "${backend}" is unknown`);
      return undefined;
    }
    const product = new LlamaProduct({
      dataDirectory,
      settings: profile,
      onModelChanged: () =>
        broadcastModelCatalogRefreshed(1, {
          listWindows: () => getShell().windows.all(),
          log: createCategoryLogger('ModelCatalog'),
        }),
    });
    await product.load();
    return product;
  },
};

/** Runs the model that the user has chosen with a llama.cpp server. */
export class LlamaProduct implements LocalInferenceProduct {
  readonly #deps: LlamaProductDeps &
    Required<Pick<LlamaProductDeps, 'deviceProbe' | 'fetch' | 'log'>>;
  readonly #sourceFile: string;
  readonly #stateFile: LocalInferenceStateFile;
  readonly #installDirectory: string;
  readonly #changes = new Emitter<LocalInferenceSetup>();
  readonly onSetupChanged = this.#changes.on;
  #source: StoredSource | undefined;
  #isInstalled = false;
  #service: LocalInferenceStandaloneUiService<LocalInferenceWorkflow>;
  #offer: Dispose | undefined;

  constructor(deps: LlamaProductDeps) {
    this.#deps = {
      deviceProbe: createWindowsDeviceProbe(),
      fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
      log: createCategoryLogger('LocalInference'),
      ...deps,
    };
    this.#sourceFile = path.join(deps.dataDirectory, 'model-source.json');
    this.#stateFile = createStateFile(deps.dataDirectory);
    const { dataDirectory = deps.dataDirectory } = deps.settings;
    this.#installDirectory = path.join(dataDirectory, 'installed');
    this.#service = this.#createService();
  }

  /** Restores the user's choice. Neither the device nor the installed files are looked at before they are needed. */
  async load(): Promise<void> {
    try {
      const text = await readFile(this.#sourceFile, 'utf8');
      this.#source = storedSourceSchema.parse(parseJson(text));
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') {
        const details = { error: errorMessage(error) };
        this.#deps.log.warn('Failed to read the source of the local model', details);
      }
    }
    const isSelected = (await this.#stateFile.load())?.selected === true;
    this.#isInstalled = isSelected && existsSync(installFolders(this.#installDirectory).receipt);
    this.#updateOffer();
  }

  getModelId(): string {
    return this.#source?.source.configuration.model.id ?? '';
  }

  getState(): LocalInferenceWorkflowState {
    const workflow = this.#service.getWorkflow();
    return workflow?.getState() ?? { phase: 'idle', selected: this.#isInstalled, updatedAt: 0 };
  }

  getRuntimeSnapshot(): RuntimeSnapshot {
    const { phase, error } = this.getState();
    if (!this.#source || phase === 'ineligible') return { phase: 'unavailable' };
    return { phase, ...(phase === 'failed' && error && { errorCode: error.code }) };
  }

  currentReadyEndpoint(modelId: string): RuntimeEndpoint | undefined {
    const { phase, endpoint } = this.getState();
    return phase === 'ready' && modelId === this.getModelId() ? endpoint : undefined;
  }

  async restoreInstalledRuntime(
    check: CurrentCheck,
    { allowRetry }: { allowRetry: boolean },
  ): Promise<RuntimeSnapshot> {
    check();
    const current = this.getRuntimeSnapshot();
    const isSettled = ['ready', 'unavailable'].includes(current.phase);
    if (isSettled || (current.phase === 'failed' && !allowRetry)) return current;
    const download = this.#watchDownload();
    try {
      await Promise.race([this.#service.restoreInstalledRuntime(check), download.begun]);
    } catch (error) {
      // The snapshot reports a failure of the server.
      if (this.getState().phase !== 'failed') throw error;
    } finally {
      download.dispose();
    }
    check();
    return this.getRuntimeSnapshot();
  }

  /** Stops the server. A download goes on. */
  async stop(): Promise<void> {
    if (!this.#isDownloading()) await this.#service.getWorkflow()?.stop();
  }

  async dispose(): Promise<void> {
    this.#offer?.();
    this.#offer = undefined;
    await this.#service.disposeOwner();
  }

  getSetup(): LocalInferenceSetup {
    const { address } = this.#source ?? {};
    const source = address === undefined ? null : { address, modelName: this.#getModelName() };
    return {
      source,
      isInstalled: this.#isInstalled,
      hasFiles: existsSync(this.#installDirectory),
      hasUpdates: Boolean(this.#deps.settings.runtimeUpdateManifestUrl),
      state: this.#service.getState(),
    };
  }

  async setModelSource(address: string): Promise<void> {
    const { fetch } = this.#deps;
    const source = await readModelSource(address, { fetch });
    await this.#service.disposeOwner();
    try {
      // The model is offered when it has been installed.
      await this.#stateFile.clear();
      this.#isInstalled = false;
      this.#updateOffer();
      const chosen = { address, source };
      // Whatever the file holds, even if it is damaged, is replaced.
      await mkdir(path.dirname(this.#sourceFile), { recursive: true });
      await writeFileAtomic(this.#sourceFile, JSON.stringify(chosen, null, 2), { mode: 0o600 });
      this.#source = chosen;
    } finally {
      this.#service = this.#createService();
      this.#changes.emit(this.getSetup());
    }
  }

  async run(): Promise<boolean> {
    const answer = await this.#service.runWorkflow();
    return answer.ok && answer.data.phase === 'ready';
  }

  async cancel(): Promise<boolean> {
    const workflow = this.#service.getWorkflow();
    if (!workflow) return true;
    const { phase } = await workflow.cancel();
    if (phase !== 'cancelled') await workflow.stop();
    return true;
  }

  async control(action: SetupControlAction): Promise<boolean> {
    const workflow = this.#service.getWorkflow();
    switch (action) {
      case 'inspect':
        return this.#source !== undefined && (await this.#service.inspect()).ok;
      case 'check_updates':
        return (await this.#service.checkForUpdates()) !== null;
      case 'pause':
        return workflow?.pause().phase === 'paused';
      case 'resume':
        return workflow?.resume().phase === 'preparing_artifacts';
      case 'stop':
        await this.stop();
        return true;
      case 'uninstall':
        if (workflow) await workflow.uninstall();
        else await this.#removeFiles();
        return true;
    }
  }

  /** Removes an installation that nothing has used in this run, also if its model or this device no longer suits. */
  async #removeFiles(): Promise<void> {
    await this.#service.disposeOwner();
    try {
      await new LocalInferenceArtifactInstaller().remove(this.#installDirectory);
      await this.#stateFile.clear();
      this.#isInstalled = false;
      this.#updateOffer();
    } finally {
      this.#service = this.#createService();
      this.#changes.emit(this.getSetup());
    }
  }

  #isDownloading(): boolean {
    return downloadPhases.includes(this.getState().phase);
  }

  /** A conversation must not wait for a download, which takes hours or is paused. */
  #watchDownload(): { begun: Promise<void>; dispose: Dispose } {
    const begun = new OneShot();
    const look = (): void => {
      if (this.#isDownloading()) begun.resolve();
    };
    look();
    return { begun: begun.promise, dispose: this.#changes.on(look) };
  }

  #createService(): LocalInferenceStandaloneUiService<LocalInferenceWorkflow> {
    const service = new LocalInferenceStandaloneUiService({
      deviceProbe: this.#deps.deviceProbe,
      createWorkflow: async (device) => {
        if (!this.#source) throw new CodedError('LOCAL_MODEL_SOURCE_INVALID');
        return createLlamaWorkflow(device, {
          ...this.#deps,
          source: this.#source.source,
          stateFile: this.#stateFile,
          installDirectory: this.#installDirectory,
        });
      },
      getModelName: () => this.#getModelName(),
      log: this.#deps.log,
    });
    service.onState(() => {
      const { phase, selected, artifacts } = this.getState();
      if (!BUSY_PHASES.has(phase)) this.#isInstalled = selected && artifacts !== undefined;
      this.#updateOffer();
      this.#changes.emit(this.getSetup());
    });
    return service;
  }

  #getModelName(): string {
    const { displayName, model } = this.#source?.source.configuration ?? {};
    return displayName ?? model?.id ?? '';
  }

  /** The model is in the list of models as long as the user has it installed. */
  #updateOffer(): void {
    const isOffered = this.#source !== undefined && this.#isInstalled;
    if (isOffered === (this.#offer !== undefined)) return;
    this.#offer?.();
    this.#offer = undefined;
    if (this.#source && isOffered) {
      const { version, inference } = this.#source.source.configuration;
      const { contextSize = defaultContextSize, isReasoning = false } = inference;
      const { maxOutputTokens = Math.min(defaultOutputTokens, contextSize / 4) } = inference;
      const model = {
        modelId: this.getModelId(),
        displayName: this.#getModelName(),
        manifestVersion: version,
        contextWindow: contextSize,
        maxOutputTokens: Math.floor(maxOutputTokens),
        isReasoning,
      };
      this.#offer = registerLocalInferenceProductModelBridge(
        createLocalInferenceProductModelBridge({ model, service: this }),
      );
    }
    this.#deps.onModelChanged?.();
  }
}
