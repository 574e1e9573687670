/** What a failure tells the page beside its code: which kind it is, why, and the fields of that kind. */
export interface ErrorDetails {
  kind: string;
  reason?: string;
  [field: string]: unknown;
}

/**
 * The base of every failure that somebody reacts to. The message is the code itself, in upper snake
 * case, so that it survives any boundary; texts for people are made from the code where they are shown.
 */
export class CodedError extends Error {
  readonly code: string;
  /** Carried to the page by the RPC layer; never holds secrets or stacks. */
  readonly trpcDetails?: ErrorDetails;

  constructor(code: string, options: { details?: ErrorDetails; cause?: unknown } = {}) {
    super(code, 'cause' in options ? { cause: options.cause } : undefined);
    this.name = new.target.name;
    this.code = code;
    if (options.details) this.trpcDetails = options.details;
  }
}

/** The code of a coded error or of a failed system call ("ENOENT"), if it has one. */
export function errorCode(error: unknown): string | undefined {
  if (typeof error !== 'object' || error === null || !('code' in error)) return undefined;
  return typeof error.code === 'string' ? error.code : undefined;
}

/** One line that says what went wrong, whatever was thrown. */
export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
