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
    `Find the tools of connected services with \`${search}\` and a few English or Chinese keywords for the task.`,
    `Read one with \`${get}\`, and then run it with \`${call}\`, each time with its exact "toolName": it is no function that you can call by itself.`,
    `On "no_match", try shorter keywords. A page holds up to ${pageSize} results, out of at most ${maxCandidates}; for the next one, pass "nextCursor" with the same query and limit.`,
  ].join(' ');
}
