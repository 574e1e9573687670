import type { CallToolResult, Tool } from '@modelcontextprotocol/client';
import { CfWorkerJsonSchemaValidator } from '@modelcontextprotocol/client/validators/cf-worker';
import { CodedError, errorMessage } from '#shared/errors.ts';

const maxArgumentBytes = 256 * 1024;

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
  if (outputSchema && !isError && structuredContent !== undefined)
    assertFits(structuredContent, outputSchema);
}

/** Nothing fits a schema that cannot be read, such as one that refers to a document elsewhere. */
function assertFits(value: unknown, schema: object): void {
  let problem: string | undefined;
  try {
    // This validator compiles no code from the schemas, which come from the servers.
    problem = new CfWorkerJsonSchemaValidator().getValidator(schema)(value).errorMessage;
  } catch (error) {
    problem = errorMessage(error);
  }
  if (problem !== undefined) throw new CodedError('SCHEMA_MISMATCH', { message: problem });
}
