import { isRecord } from '#shared/json.ts';

const maxLevels = 5;
const facts = ['code', 'syscall', 'hostname', 'address', 'port'];

/** Describes an error and its causes in one line. */
export function extractNetworkCause(error: unknown): string {
  const levels: string[] = [];
  for (let current = error; levels.length < maxLevels;) {
    if (typeof current === 'string') {
      levels.push(current);
      break;
    }
    if (!(current instanceof Error)) break;
    levels.push(describe(current));
    current = current.cause;
  }
  return levels.join(' -> ') || 'unknown';
}

function describe(error: Error): string {
  const fields: Record<string, unknown> = isRecord(error) ? error : {};
  const known = facts.flatMap((name) => {
    const value = fields[name];
    const isKnown = typeof value === 'number' || (typeof value === 'string' && value !== '');
    return isKnown ? [`${name}=${value}`] : [];
  });
  // Some errors of the network have no message.
  return [error.message, ...known].filter(Boolean).join(', ');
}
