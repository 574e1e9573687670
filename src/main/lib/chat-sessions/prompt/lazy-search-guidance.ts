import {
  defaultDiscoveryLimits,
  normalizeMcpToolDiscoveryBudget,
} from '#shared/mcp/discovery-budget.ts';

const defaultToolNames = {
  search: 'nuvikwork_mcp_tool_search',
  get: 'nuvikwork_mcp_tool_get',
  call: 'nuvikwork_mcp_tool_call',
};

/** Tells the model how to find connector tools through a paged search. An invalid budget is ignored. */
export function generateLazyLoadSearchGuidance(
  { search, get, call } = defaultToolNames,
  budget?: unknown,
): string {
  const { pageSize, maxCandidates } =
    normalizeMcpToolDiscoveryBudget(budget) ?? defaultDiscoveryLimits;
  return [
    `Find tools with \`${search}\`, using non-empty Chinese or English keywords for the task.`,
    `A page holds up to ${pageSize} results, out of at most ${maxCandidates} candidates.`,
    'On "no_match", retry with shorter keywords.',
    'For another page, pass "nextCursor" with the same query and limit, also when the result budget shortened a page.',
    `Pass the exact returned "toolName" to \`${get}\` to read its schema, and then to \`${call}\` to execute it.`,
    'Returned identifiers are metadata, not callable functions. Use only the exact function names that are available to you.',
  ].join(' ');
}
