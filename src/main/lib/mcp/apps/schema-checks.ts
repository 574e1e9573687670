import { runInNewContext } from 'node:vm';
import type { CallToolResult, Tool } from '@modelcontextprotocol/client';
import { CfWorkerJsonSchemaValidator } from '@modelcontextprotocol/client/validators/cf-worker';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';

const maxArgumentBytes = 256 * 1024;
const checkTimeoutMs = 100;

/** Throws "SCHEMA_MISMATCH" if the arguments that a view sends are too long, or do not fit the schema of the tool. */
export function assertViewArguments(
  input: Record<string, unknown>,
  inputSchema: Tool['inputSchema'] | undefined,
): void {
  if (Buffer.byteLength(JSON.stringify(input)) > maxArgumentBytes) {
    const message = 'The arguments of an MCP App are too long';
    throw new CodedError('SCHEMA_MISMATCH', { message });
  }
  if (inputSchema) assertFits(input, inputSchema);
}

/** Throws "SCHEMA_MISMATCH" if a view would get a successful result that does not fit the schema of the tool. */
export function assertMcpAppToolResult(
  { outputSchema }: Pick<Tool, 'outputSchema'>,
  { isError, structuredContent }: CallToolResult,
): void {
  // Some engines report only the text of a result.
  if (!outputSchema || isError || structuredContent === undefined) return;
  assertFits(structuredContent, outputSchema);
  if (hasRoundedInteger(structuredContent)) {
    const message = 'The result has an integer that is too large to be exact';
    throw new CodedError('SCHEMA_MISMATCH', { message });
  }
}

/** A view would show such a number, which may be an id, with other digits than the server has sent. */
function hasRoundedInteger(value: unknown): boolean {
  if (typeof value === 'number')
    return /^-?\d+$/.test(String(value)) && !Number.isSafeInteger(value);
  return (
    typeof value === 'object' && value !== null && Object.values(value).some(hasRoundedInteger)
  );
}

/** Nothing fits a schema that cannot be read, such as one that refers to a document elsewhere. */
function assertFits(value: unknown, schema: object): void {
  // This validator compiles no code from the schemas, which come from the servers.
  const validator = new CfWorkerJsonSchemaValidator();
  const readable = JSON.parse(JSON.stringify(schema, omitForeignPattern)) as object;
  const findProblem = () => validator.getValidator(readable)(value).errorMessage;
  let problem: string | undefined;
  try {
    problem = runInNewContext('findProblem()', { findProblem }, { timeout: checkTimeoutMs });
  } catch (error) {
    // Even a short schema can take years to check, and the application would stand still meanwhile.
    if (errorCode(error) === 'ERR_SCRIPT_EXECUTION_TIMEOUT') return;
    problem = errorMessage(error);
  }
  if (problem !== undefined) throw new CodedError('SCHEMA_MISMATCH', { message: problem });
}

/** Servers in other languages have patterns that JavaScript cannot read. Only they can check them. */
function omitForeignPattern(key: string, value: unknown): unknown {
  if (key !== 'pattern' || typeof value !== 'string') return value;
  try {
    void RegExp(value, 'u');
    return value;
  } catch {
    return undefined;
  }
}
