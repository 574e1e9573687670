import type * as z from 'zod';
import type { GoogleApi } from '../google-api.ts';
import { executeGoogleWriteAction } from '../write-actions.ts';

export interface GoogleTool {
  description: string;
  input: z.ZodType;
  run: (google: GoogleApi, input: never) => Promise<string>;
}

export function tool<Input>(
  description: string,
  input: z.ZodType<Input>,
  run: (google: GoogleApi, input: Input) => Promise<string>,
): GoogleTool {
  return { description, input, run };
}

/** Returns a function that carries out a write action with the tool's arguments. */
export function writeAction(type: string) {
  return (google: GoogleApi, input: object): Promise<string> =>
    executeGoogleWriteAction(google, type, input);
}
