/** The fields of a record whose size is unbounded. */
interface CappedFields {
  raw_error_message?: string;
  failure?: { raw_error_message?: string };
  phases?: readonly unknown[];
  truncated?: boolean;
}

const MAX_RECORD_BYTES = 8 * 1024;
const maxMessageLength = 512;
const maxPhases = 10;

/** Returns the record, or a truncated copy if it exceeds the size limit. */
export function capRecord<Record extends CappedFields>(record: Record): Record {
  if (fits(record)) return record;
  const copy: Record = { ...record, truncated: true, phases: record.phases?.slice(0, maxPhases) };
  copy.raw_error_message = shorten(record.raw_error_message);
  if (record.failure) {
    const { raw_error_message: message } = record.failure;
    copy.failure = { ...record.failure, raw_error_message: shorten(message) };
  }
  while (!fits(copy) && copy.raw_error_message) {
    const half = Math.floor(copy.raw_error_message.length / 2);
    copy.raw_error_message = copy.raw_error_message.slice(0, half);
  }
  if (fits(copy)) return copy;
  delete copy.raw_error_message;
  delete copy.phases;
  return copy;
}

function fits(record: object): boolean {
  return Buffer.byteLength(JSON.stringify(record)) <= MAX_RECORD_BYTES;
}

function shorten(message: string | undefined): string | undefined {
  return message && `${message.slice(0, maxMessageLength)}...[truncated]`;
}
