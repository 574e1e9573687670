import * as z from 'zod';

/** The `systemNotificationKind` of the notice that a background command has ended. */
export const BACKGROUND_SHELL_COMPLETION_KIND = 'background-shell-completion';

/** The first line of that notice. Older inputs have no kind and are recognised by it. */
export const BACKGROUND_SHELL_COMPLETION_HEADER = '[Background shell task completed]';

const maxNoticeOutputLength = 4000;
const portRule = 'Invalid port: must be an integer from 1 to 65535';

/** The ports on which a background command serves. */
export const portsSchema = z.array(
  z.object(
    { port: z.int(portRule).min(1, portRule).max(65_535, portRule), label: z.string().optional() },
    'Invalid port: must be an object',
  ),
  'Invalid ports: must be an array',
);

/** Returns the ports with their trimmed labels. Throws if the value is present and invalid. */
export function parsePorts(value: unknown = []): z.infer<typeof portsSchema> {
  const { data, error } = portsSchema.safeParse(value);
  if (error) throw new Error(error.issues[0]?.message);
  return data.map(({ port, label }) => ({ port, ...(label?.trim() && { label: label.trim() }) }));
}

interface ShellCompletion {
  id: string;
  name?: string;
  status: string;
  exitCode?: number | null;
  signal?: string;
  output: string;
}

export function buildCompletionMessage(completion: ShellCompletion): string {
  const { id, name, status, exitCode, signal, output } = completion;
  return [
    BACKGROUND_SHELL_COMPLETION_HEADER,
    `Task ID: ${id}`,
    name && `Name: ${name.replaceAll(/\s+/g, ' ')}`,
    `Status: ${status}`,
    typeof exitCode === 'number' && `Exit code: ${exitCode}`,
    signal && `Signal: ${signal}`,
    'Output:',
    output.slice(-maxNoticeOutputLength) || '(no output)',
  ]
    .filter(Boolean)
    .join('\n');
}

/** Reads a notice back for display. */
export function readCompletionMessage(
  notice: string,
): Pick<ShellCompletion, 'name' | 'status' | 'output'> {
  const [head = '', ...output] = notice.split('\nOutput:\n');
  const field = (label: string) => new RegExp(`^${label}: (.*)$`, 'm').exec(head)?.[1];
  return { name: field('Name'), status: field('Status') ?? '', output: output.join('\nOutput:\n') };
}
