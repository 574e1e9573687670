import { existsSync } from 'node:fs';
import { extname } from 'node:path';
import type { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { parseArgs } from 'node:util';
import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import { repairJson } from '#shared/json.ts';
import { convertToolInput } from '#shared/mcp/tool-input.ts';
import { putDocumentFirst } from '#shared/office-skills.ts';
import { writeOutputFile } from './files.ts';
import { InputError } from './input-error.ts';

export interface Invocation {
  file: string;
  /** The arguments after the file that are not options. */
  rest: string[];
  options: Record<string, string | undefined>;
  flags: ReadonlySet<string>;
  readInput: () => Promise<string>;
}

export interface Command {
  /** The arguments after the command's name. "[--name VALUE]" declares an option and "[--name]" a flag. */
  usage: string;
  run: (invocation: Invocation) => Promise<string> | string;
}

type Input = Readable & { isTTY?: boolean };

/** The result of creating or editing a document. */
export interface Output {
  content: Uint8Array;
  /** What the caller should know or check. */
  notes?: string[];
}

/** Runs the command that the process arguments name, prints its result and sets the exit code. */
export async function runCommandLine(commands: Record<string, Command>): Promise<void> {
  try {
    console.log(await runCommand(commands, process.argv.slice(2), process.stdin));
  } catch (error) {
    console.error(`Error: ${errorMessage(error)}`);
    process.exitCode = 1;
  }
}

/** Runs the command that the arguments name, and returns its result. The errors are meant for the caller to read. */
export async function runCommand(
  commands: Record<string, Command>,
  [name = '', ...given]: string[],
  input: Input,
): Promise<string> {
  const [file, ...args] = putDocumentFirst(given);
  try {
    const command = Object.hasOwn(commands, name) ? commands[name] : undefined;
    // The approval check relies on the file always being the argument after the command.
    if (!command || !file || file.startsWith('-')) {
      const lines = Object.entries(commands).map(([key, { usage }]) => `  ${key} ${usage}`);
      throw new InputError(`Name a command and then a file:\n${lines.join('\n')}`);
    }
    const readInput = () => readText(input);
    return await command.run({ file, readInput, ...parseOptions(command.usage, args) });
  } catch (error) {
    if (error instanceof InputError) throw error;
    throw new Error(`Failed to ${name} ${file}: ${errorMessage(error)}`, { cause: error });
  }
}

function parseOptions(usage: string, args: string[]): Omit<Invocation, 'file' | 'readInput'> {
  const declared = Array.from(
    usage.matchAll(/\[--([\w-]+)( )?/g),
    ([, name = '', hasValue]) => [name, { type: hasValue ? 'string' : 'boolean' }] as const,
  );
  try {
    const { values, positionals } = parseArgs({
      args,
      options: Object.fromEntries(declared),
      allowPositionals: usage.includes('...'),
    });
    const entries = Object.entries(values);
    return {
      rest: positionals,
      options: Object.fromEntries(entries.map(([name, value]) => [name, String(value)])),
      flags: new Set(Object.keys(values)),
    };
  } catch (error) {
    throw new InputError(`${errorMessage(error)}\nThe arguments are: ${usage}`);
  }
}

async function readText(input: Input): Promise<string> {
  const content = input.isTTY ? '' : await text(input);
  if (content.trim()) return content.replace(/^\uFEFF/, '');
  throw new InputError(
    "The content is missing. Pass it on standard input, for example with <<'END'.",
  );
}

/** Returns a command that writes a new file. It replaces an existing one only on request. */
export function createCommand(
  extension: string,
  usage: string,
  create: (invocation: Invocation) => Promise<Output>,
): Command {
  return {
    usage: `${usage} [--overwrite]`,
    async run(invocation) {
      assertMayWrite(invocation.file, extension, invocation);
      return save(invocation.file, await create(invocation));
    },
  };
}

/**
 * Returns a command that applies a JSON list of operations. Nothing is saved unless all of them succeed. `usage` declares
 * further options.
 */
export function editCommand<Operation>(
  schema: z.ZodType<Operation>,
  edit: (file: string, operations: Operation[], options: Invocation['options']) => Promise<Output>,
  usage = '',
): Command {
  return {
    usage: `FILE [--to COPY] [--overwrite] ${usage} < operations.json`,
    async run(invocation) {
      const { file, options } = invocation;
      if (options.to) assertMayWrite(options.to, extname(file), invocation);
      const operations = parseJson(await invocation.readInput(), z.array(schema));
      return save(options.to ?? file, await edit(file, operations, options));
    },
  };
}

/** Applies operations in order, and names the one that fails. */
export async function applyEach<Operation extends { op: string }>(
  operations: Operation[],
  apply: (operation: Operation) => unknown,
): Promise<void> {
  for (const [index, operation] of operations.entries()) {
    try {
      await apply(operation);
    } catch (error) {
      const reason = errorMessage(error);
      throw new InputError(
        `Operation ${index + 1} (${operation.op}): ${reason} Nothing was saved.`,
      );
    }
  }
}

/** Throws if the name does not fit the format, or if the file exists and may not be replaced. */
export function assertMayWrite(file: string, extension: string, { flags }: Invocation): void {
  // Office refuses a file whose name and content differ, such as a workbook with macros that is named ".xlsx".
  if (extname(file).toLowerCase() !== extension.toLowerCase()) {
    throw new InputError(
      `The name ${file} must end in "${extension}". This command does not convert files.`,
    );
  }
  if (!existsSync(file) || flags.has('overwrite')) return;
  throw new InputError(`${file} exists. Choose another name, or add --overwrite to replace it.`);
}

function save(file: string, { content, notes = [] }: Output): string {
  writeOutputFile(file, content);
  return [`Saved ${file}`, ...notes].join('\n');
}

/**
 * Parses and validates JSON. Forgives numbers in quotes and commas before brackets, which small models write. Throws an
 * error that says where the input is wrong.
 */
export function parseJson<Value>(json: string, schema: z.ZodType<Value>): Value {
  try {
    const value = JSON.parse(repairJson(json)) as unknown;
    const parsed = schema.safeParse(value);
    if (parsed.success) return parsed.data;
    const jsonSchema = z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' });
    return schema.parse(convertToolInput(jsonSchema, value));
  } catch (error) {
    const reason = error instanceof z.ZodError ? z.prettifyError(error) : errorMessage(error);
    throw new InputError(`The JSON is not valid:\n${reason}`);
  }
}
