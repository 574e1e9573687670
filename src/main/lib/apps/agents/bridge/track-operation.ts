import { errorCode } from '#shared/errors.ts';

interface Facts {
  readonly operation: 'register' | 'response_create' | 'session_input';
  readonly appId: string;
  readonly workerRole: string;
}

export type TrackOperation = (
  operation: Facts & { readonly result: 'success' | 'failure'; readonly errorCode?: string },
) => void;

/** Runs the work, and reports how it has ended. */
export async function trackOperation<Result>(
  track: TrackOperation,
  facts: Facts,
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    const result = await work();
    track({ ...facts, result: 'success' });
    return result;
  } catch (error) {
    const code = errorCode(error);
    track({ ...facts, result: 'failure', ...(code !== undefined && { errorCode: code }) });
    throw error;
  }
}
