/** Why an application does not run here, although it is not damaged. Pages have a text for each. */
export const compatibilityReasons = [
  'RUNTIME_VERSION_UNSUPPORTED',
  'RUNTIME_MANIFEST_UNSUPPORTED',
  'RUNTIME_PLATFORM_UNSUPPORTED',
] as const;

export type AppCompatibilityReason = (typeof compatibilityReasons)[number];

const marketCodes: Readonly<Record<string, AppCompatibilityReason>> = {
  PLATFORM_UNSUPPORTED: 'RUNTIME_PLATFORM_UNSUPPORTED',
  TARGET_UNAVAILABLE: 'RUNTIME_PLATFORM_UNSUPPORTED',
};

/** Returns the reason that a code of the marketplace or of the runtime stands for, if it is about compatibility. */
export function appCompatibilityReason(code: unknown): AppCompatibilityReason | undefined {
  if (typeof code !== 'string') return undefined;
  if (Object.hasOwn(marketCodes, code)) return marketCodes[code];
  return compatibilityReasons.find((reason) => reason === code);
}
