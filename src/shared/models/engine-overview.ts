import * as z from 'zod';
import { MODEL_EXECUTION_HARNESSES } from '../profile/schema/execution-modes.ts';
import type { ModelExecutionHarness } from './session-route.ts';

export const engineChoiceSchema = z.object({
  modelKey: z.string().min(1),
  engine: z.enum(MODEL_EXECUTION_HARNESSES),
});

export type EngineChoice = z.infer<typeof engineChoiceSchema>;

/** The engines on this computer, and the one that each model runs on. */
export interface EngineOverview {
  /** "broken" means that the engine is set up but cannot be started. */
  engines: { id: ModelExecutionHarness; state: 'ready' | 'missing' | 'broken' }[];
  /** False if the organisation decides on the engine. */
  mayChoose: boolean;
  models: {
    modelKey: string;
    /** The engine of new conversations. It is absent if the model cannot run here. */
    engine?: ModelExecutionHarness;
    /** The engines that speak the model's format, whether or not they are installed. */
    compatibleEngines: ModelExecutionHarness[];
  }[];
}
