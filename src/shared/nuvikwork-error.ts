const NUVIKWORK_ERROR_BRAND = Symbol.for('nuvikwork.error');

/** An error that crosses into applications, which may load their own copy of this class. */
export class NuvikWorkError extends Error {
  override readonly name = 'NuvikWorkError';
  readonly code: string;
  declare readonly details?: Record<string, unknown>;

  constructor(
    code: string,
    message: string,
    { cause, details }: { cause?: unknown; details?: Record<string, unknown> } = {},
  ) {
    super(message, cause === undefined ? undefined : { cause });
    this.code = code;
    if (details) this.details = details;
    Object.defineProperty(this, NUVIKWORK_ERROR_BRAND, { value: NUVIKWORK_ERROR_BRAND });
  }
}

/** Tests for the brand rather than the class, so that it also recognises errors of another copy. */
export function isNuvikWorkError(value: unknown): value is NuvikWorkError {
  return (
    typeof value === 'object' &&
    value !== null &&
    Reflect.get(value, NUVIKWORK_ERROR_BRAND) === NUVIKWORK_ERROR_BRAND
  );
}
