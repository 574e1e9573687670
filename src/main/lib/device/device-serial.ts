const maxSerialLength = 128;

/** Firmware reports these texts when the manufacturer left the serial number unset. */
const placeholders = new Set([
  'unknown',
  'none',
  'null',
  'n/a',
  'na',
  'not available',
  'not specified',
  'default string',
  'system serial number',
  'to be filled by o.e.m.',
  'to be filled by o.e.m',
  'to be filled by oem',
]);

/** Returns the trimmed serial number, or undefined if the value cannot identify a device. */
export function normalizeDeviceSerial(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  const serial = value.trim();
  if (serial.length > maxSerialLength || !/^[ -~]+$/.test(serial)) return undefined;
  const isFiller = /^(?:[0 -]+|[f -]+)$/i.test(serial);
  return isFiller || placeholders.has(serial.toLowerCase()) ? undefined : serial;
}
