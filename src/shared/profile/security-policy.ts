/** The approval modes, named as in permission modes, rule documents and logs. */
export type SecurityPolicyMode = 'request_approval' | 'auto_review' | 'full_access';

/** The version of the rule language. There is only one so far. */
export const SECURITY_POLICY_DSL_VERSION = '1.0';

/** The rules that the policy engine checks a tool call against before it runs. */
export interface SecurityPolicyDocument {
  readonly enabled: boolean;
  readonly dslVersion?: typeof SECURITY_POLICY_DSL_VERSION;
  readonly rules?: string;
}

const SHARED_POLICY_RULES = `# Built-in rules: dangerous commands and elevated privileges need a person's consent.
# Where no rule matches, the document has no opinion and the approval mode decides.

_DANGEROUS_COMMANDS = [
    "rm", "rmdir", "del", "remove-item", "ri", "rd", "erase", "shred", "unlink", "deltree",
    "format", "dd", "mkfs", "fdisk", "parted", "diskpart",
    "shutdown", "reboot", "halt", "poweroff", "init", "systemctl",
    "chmod", "chown", "passwd", "userdel", "groupdel",
    "iptables", "ifconfig", "route",
    "kill", "killall", "pkill",
    "reg", "sc",
]

action_rule(
    tool = "shell",
    when = pipe(select("/action/input/command"), executables(), any_in(_DANGEROUS_COMMANDS)),
    decision = "prompt",
    justification = {
        "zh-Hans": "危险命令需要人工确认",
        "en": "Dangerous command requires confirmation",
    },
    id = "dangerous-command",
    fast_pattern = True,
)

action_rule(
    tool = "shell",
    when = pipe(select("/action/input/command"), has_elevation()),
    decision = "prompt",
    justification = {
        "zh-Hans": "提权命令需要人工确认",
        "en": "Elevated command requires confirmation",
    },
    id = "elevated-command",
)
`;

const restricted: SecurityPolicyDocument = {
  enabled: true,
  dslVersion: SECURITY_POLICY_DSL_VERSION,
  rules: SHARED_POLICY_RULES,
};

export const SECURITY_POLICY_MODE_DOCUMENTS: Readonly<
  Record<SecurityPolicyMode, SecurityPolicyDocument>
> = {
  request_approval: restricted,
  auto_review: restricted,
  full_access: { ...restricted, rules: '' },
};

export const SECURITY_GLOBAL_PROTECTION_DEFAULTS = {
  sensitiveDataDetection: true,
  fileDeleteProtection: true,
  bulkDeleteProtection: true,
  /** A deletion of at least this many files counts as a bulk deletion. */
  bulkDeleteThreshold: 50,
};

/** Returns the approval mode of a permission mode. An unknown one gets the strictest, manual approval. */
export function getSecurityPolicyMode(permissionMode: string): SecurityPolicyMode {
  return permissionMode === 'auto_review' || permissionMode === 'full_access'
    ? permissionMode
    : 'request_approval';
}
