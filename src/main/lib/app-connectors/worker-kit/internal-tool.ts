import type * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import type { WorkerTool, WorkerToolCall } from './worker-tool.ts';

/** Creates a tool for the host. It answers an object, and reports a failure as `{success: false, error}`. */
export function internalTool<Input>(
  name: string,
  input: z.ZodType<Input>,
  run: (input: Input, call: WorkerToolCall) => object | Promise<object>,
): WorkerTool {
  return {
    name,
    description: 'Internal',
    input,
    run: async (value, call) => {
      try {
        return JSON.stringify(await run(value as Input, call));
      } catch (error) {
        return JSON.stringify({ success: false, error: errorMessage(error) });
      }
    },
  };
}
