/**
 * Whether a switch that came from outside is on. Only a real `true` counts: a missing, misspelt or
 * half-delivered value must never open a feature.
 */
export function isGateOpen(value: unknown): value is true {
  return value === true;
}
