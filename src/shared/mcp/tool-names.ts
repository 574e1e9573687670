/** The name under which engines know the gateway. */
export const builtinServerName = 'nk-builtin';

/** Engines put this prefix in front of the name of every gateway tool. */
export const builtinToolPrefix = `mcp__${builtinServerName}__`;

/** The permissions and the security records treat deletions in a way of their own. */
export const safeDeleteToolName = 'host_safe_delete';

/** Stands for a tool where a program in a sandbox asks for a website. Its input names the host. */
export const NETWORK_ACCESS_TOOL = 'SandboxNetworkAccess';
