import type { CallToolResult, Tool } from '@modelcontextprotocol/client';
import { localSchema } from '#shared/embedded-apps/local-schema.ts';
import { matchesSchema } from '#shared/embedded-apps/tool-schemas.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

/** The view that a tool declares for its results. */
export interface ToolPresentation {
  presentationKey: string;
  resourceUri: string;
}

export type PresentedTool = Pick<Tool, 'name' | 'inputSchema' | 'outputSchema'> & {
  presentation?: ToolPresentation;
};

interface ToolResultClaim {
  presentationKey: string;
  resourceUri?: string;
  result: CallToolResult;
  request: { arguments?: Record<string, unknown> };
  /** True if the structured content held numbers that could not be represented. */
  unsafeStructuredNumbers?: boolean;
}

/** Throws unless the result belongs to the view that the tool declares, and matches the tool's schemas. */
export function assertMcpAppToolResult(
  { presentation, inputSchema, outputSchema }: PresentedTool,
  claim: ToolResultClaim,
): void {
  const { presentationKey, resourceUri, result, request, unsafeStructuredNumbers } = claim;
  const isDeclared =
    presentation?.presentationKey === presentationKey &&
    (resourceUri === undefined || presentation.resourceUri === resourceUri);
  const ui = isRecord(result._meta) ? result._meta.ui : undefined;
  const named = isRecord(ui) ? ui.resourceUri : undefined;
  if (!isDeclared || (named !== undefined && named !== presentation?.resourceUri)) {
    throw new CodedError('RESOURCE_INVALID');
  }
  assertMatches(request.arguments ?? {}, inputSchema);
  if (result.isError || !outputSchema) return;
  if (unsafeStructuredNumbers) throw new CodedError('SCHEMA_MISMATCH');
  assertMatches(result.structuredContent, outputSchema);
}

/** Throws `SCHEMA_MISMATCH` if the value does not match, or if the schema itself is unusable. */
export function assertMatches(value: unknown, schema: object): void {
  let isValid = false;
  try {
    isValid = value !== undefined && matchesSchema(value, localSchema(schema));
  } catch (cause) {
    throw new CodedError('SCHEMA_MISMATCH', { cause });
  }
  if (!isValid) throw new CodedError('SCHEMA_MISMATCH');
}
