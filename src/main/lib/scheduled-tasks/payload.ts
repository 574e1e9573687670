import * as z from 'zod';
import { ModelCatalogError } from '#main/lib/agent-engines/models/model-catalog-error.ts';
import { chatAccountSchema } from '#main/lib/task-tools/delegation.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { listSelectableModels, type ModelList } from '#shared/models/model-list.ts';
import { applicationSchema } from '#shared/scheduled-tasks/records.ts';
import {
  type ModelExecutionRouteV2,
  readModelExecutionRouteV2,
  toModelExecutionRouteV1,
} from '#shared/models/session-route.ts';
import type { IdentityCronRepository, TaskRow } from './task-repository.ts';

/** Unknown members are kept, because a newer version may have written them. */
const payloadSchema = z.looseObject({
  message: z.string(),
  model: z.string().optional(),
  modelDisplayName: z.string().optional(),
  cwd: z.string().optional(),
  images: z
    .array(z.looseObject({ base64Data: z.unknown().optional(), mediaType: z.string().optional() }))
    .optional(),
  /** Read by `AgreedAccessSeal`. */
  agreedAccess: z.string().optional(),
  /** The user's account on a chat platform from which the task was last set or resumed. The task pauses when it is lost. */
  chatAccount: chatAccountSchema.extend({ isLost: z.boolean().optional() }).optional(),
  /** The application that has scheduled the task. Its agent carries it out. */
  application: applicationSchema
    .extend({
      appId: z.string(),
      installationId: z.string(),
      /** The revision in which the application has paused the task. Any later change is the user's. */
      pausedRevision: z.int().optional(),
    })
    .optional(),
});

export type CronPayload = z.infer<typeof payloadSchema>;

export interface CronModelsDeps {
  listModels: () => Promise<ModelList>;
  /** Without a key, it resolves the default model. */
  resolveNewRoute: (modelKey: string | undefined) => Promise<ModelExecutionRouteV2>;
  areOwnKeyModelsAllowed: () => boolean;
  log: CategoryLogger;
}

/** Returns undefined if the stored text is not a payload. */
export function parseCronPayload(text: string): CronPayload | undefined {
  return payloadSchema.safeParse(parseJson(text)).data;
}

/** Ties scheduled tasks to models, in a catalogue that can change between writing a task and running it. */
export class CronModels {
  readonly #deps: CronModelsDeps;

  constructor(deps: CronModelsDeps) {
    this.#deps = deps;
  }

  /** Returns the payload with its model and that model's route. `preservedRoute` is kept if it still fits. */
  async bindCronPayloadModelExecution(
    payload: CronPayload,
    { fallbackModel, preservedRoute }: { fallbackModel?: string; preservedRoute?: unknown },
  ): Promise<CronPayload> {
    const model = payload.model?.trim() || fallbackModel;
    const preserved = readModelExecutionRouteV2(preservedRoute);
    const route = this.#check(
      preserved && preserved.modeKey === model
        ? preserved
        : await this.#deps.resolveNewRoute(model),
      model,
    );
    return { ...withRoute(payload, route), kind: 'agentTurn' };
  }

  /** Returns the route and the model's label for a run. A model that is gone is never replaced by another. */
  async resolveRun(payload: CronPayload): Promise<{ route: ModelExecutionRouteV2; label: string }> {
    const model = this.resolveCronExecutionModel(payload, await this.#deps.listModels());
    const route = this.#check(await this.#deps.resolveNewRoute(model), model);
    return { route, label: (await this.resolveModelAuditLabel(model)) ?? model };
  }

  resolveCronExecutionModel(payload: CronPayload, context: ModelList): string {
    const model = payload.model?.trim();
    const { available, refreshStatus } = context.catalogState;
    if (available && refreshStatus === 'failed' && model) {
      const message =
        'Cron model catalog refresh failed; trying persisted model with last-known-good';
      this.#deps.log.warn(message, { model });
      return model;
    }
    const selected = resolveCronModelSelection(model, context);
    if (selected) return selected;
    const reason = 'Model catalog has no usable model for cron execution';
    throw new ModelCatalogError('model_catalog_unavailable', reason);
  }

  async resolveModelAuditLabel(modelKey: string): Promise<string | undefined> {
    try {
      const models = listSelectableModels(await this.#deps.listModels());
      return models.find(({ key }) => key === modelKey)?.displayName;
    } catch (error) {
      const fields = { modelKey, error: errorMessage(error) };
      this.#deps.log.warn('Failed to resolve model audit label, falling back to model key', fields);
      return undefined;
    }
  }

  #check(route: ModelExecutionRouteV2, model = route.modeKey): ModelExecutionRouteV2 {
    if (route.catalogSource === 'local-byok' && !this.#deps.areOwnKeyModelsAllowed()) {
      throw new CodedError('CRON_OWN_KEY_MODEL_REFUSED');
    }
    if (route.modeKey === model) return route;
    const reason = 'Resolved model execution route does not match the selected model';
    throw new ModelCatalogError('model_catalog_unavailable', reason);
  }
}

/** Stores a new route in a task. Returns false, and changes nothing, if the task was edited since it was read. */
export function commitCronHarnessChange(
  tasks: IdentityCronRepository,
  task: TaskRow,
  route: ModelExecutionRouteV2,
): boolean {
  const payload = withRoute(requireCronPayload(task), route);
  if (tasks.replacePayload(task, JSON.stringify(payload))) return true;
  if (tasks.find(task.id)) return false;
  const message = 'Cron task is unavailable during harness migration';
  throw new CodedError('CRON_TASK_NOT_FOUND', { message });
}

export function requireCronPayload({ payload }: Pick<TaskRow, 'payload'>): CronPayload {
  const parsed = parseCronPayload(payload);
  if (!parsed) throw new CodedError('CRON_PAYLOAD_INVALID');
  return parsed;
}

/** Returns the image data without white space. Throws unless it is canonical Base64. */
export function normalizeBase64Data(value: unknown, index: number): string {
  const invalid = (problem: string) =>
    new CodedError('CRON_PAYLOAD_INVALID', {
      message: `Invalid payload: images[${index}].base64Data ${problem}`,
    });
  if (typeof value !== 'string') throw invalid('must be a string');
  const text = value.replaceAll(/\s/g, '');
  // The decoder skips what it cannot read, so only a round trip shows that the text was valid.
  const encoded = Buffer.from(text, 'base64')
    .toString('base64')
    .replace(/(?<!=)=+$/, '');
  if (!encoded || encoded !== text.replace(/={1,2}$/, '')) throw invalid('is not valid base64');
  return text;
}

function resolveCronModelSelection(model: string | undefined, list: ModelList): string | undefined {
  return listSelectableModels(list).find(({ key }) => !model || key === model)?.key;
}

function withRoute(payload: CronPayload, route: ModelExecutionRouteV2): CronPayload {
  return {
    ...payload,
    version: 2,
    model: route.modeKey,
    modelDisplayName: payload.model === route.modeKey ? payload.modelDisplayName : undefined,
    modelExecutionRoute: toModelExecutionRouteV1(route),
    modelExecutionRouteV2: route,
  };
}
