import type * as z from 'zod';

export interface Setting<Value> {
  /** The name under which the value is stored. Changing it loses what users have saved. */
  readonly key: string;
  /** Validates the stored JSON. A value that fails reads as the default. */
  readonly schema: z.ZodType<Value>;
  readonly default: NoInfer<Value>;
  /** "device": one value for everyone on this computer. "identity": one value per identity. */
  readonly scope: 'device' | 'identity';
  /**
   * For an identity setting that had one value for the device in earlier versions. That value goes to the first identity
   * that is signed in afterwards. Until somebody signs in, reads return the default.
   */
  readonly formerScope?: 'device';
}

/**
 * Declares a setting, next to the code that owns it. A key that begins with "internal:" is left out of
 * `readSettings`.
 */
export function defineSetting<Value>(definition: Setting<Value>): Setting<Value> {
  return Object.freeze(definition);
}
