import * as z from 'zod';
import { type ModelApiFormat, modelApiFormatSchema } from '../model-api/model-api-format.ts';

/** The range of context windows that the user can enter, in tokens. */
export const contextWindowRange = { min: 4096, max: 100_000_000 };

export const customModelServerSchema = z.object({
  /** The model that is being edited. */
  key: z.string().optional(),
  address: z.string().trim(),
  /** An empty key keeps the stored one, as long as the server stays the same. */
  apiKey: z.string().trim(),
  format: modelApiFormatSchema,
});

export const customModelInputSchema = customModelServerSchema.extend({
  model: z.string().trim(),
  contextWindow: z.int().min(contextWindowRange.min).max(contextWindowRange.max),
  isVl: z.boolean(),
  isReasoning: z.boolean(),
  /** Finds out the format and the last three fields with test requests. Those of the input are only a first guess. */
  detects: z.boolean().optional(),
});

export type CustomModelServer = z.infer<typeof customModelServerSchema>;
export type CustomModelInput = z.infer<typeof customModelInputSchema>;

/** An own-key model as the settings show it. */
export interface SavedCustomModel extends Omit<CustomModelInput, 'apiKey' | 'detects'> {
  key: string;
  hasApiKey: boolean;
}

export type ModelValidationErrorCode =
  | 'API_KEY_REQUIRED'
  | 'MODEL_REQUIRED'
  /** The server is busy or failing, so the settings could not be checked. */
  | 'VALIDATION_UNAVAILABLE'
  | 'ENDPOINT_UNREACHABLE'
  | 'API_KEY_INVALID'
  | 'MODEL_INVALID'
  /** The model answers in another format than the chosen one. */
  | 'FORMAT_UNSUITABLE'
  | 'VALIDATION_FAILED'
  | 'STORAGE_ERROR'
  | 'UNKNOWN';

export interface ModelValidationFailure {
  code: ModelValidationErrorCode;
  /** The words of the server or of the network error. */
  detail?: string;
  /** The format in which the model answers, if the chosen one is unsuitable. */
  workingFormat?: ModelApiFormat;
}

/** The models that a server offers. The list is empty if it has none, as some servers do. */
export interface ServerModels {
  names: string[];
}

/** A model server that was found on this computer. */
export interface LocalModelServer {
  address: string;
  models: string[];
}

export type SaveCustomModelResult = { key: string } | ModelValidationFailure;
