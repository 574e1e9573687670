/** Says how the agent can use a connector that is a command-line program. */
export interface CliConnectorAvailability {
  /** "skill-defined" if only the connector's skills tell how to run it. */
  execution: string;
  commands: readonly string[];
  skillNames: readonly string[];
}

/** Returns the text that makes the agent load a skill that the user has selected. */
export function buildSkillInvocationHint(skillName: string): string {
  return `This request must be fulfilled using the "${skillName}" skill. Invoke the Skill tool with that exact name first, then follow the returned instructions. The returned content is the skill's SKILL.md; do not reread it merely to load the skill. Resolve any required referenced files relative to the exact base directory returned by the tool; never guess, shorten, or reconstruct its cache path. If loading fails, report the tool error rather than searching unrelated directories. Do NOT claim this capability is unavailable without trying to load it.`;
}

/** Returns the text for a CLI connector that the user has selected. `availability` is undefined if it is off. */
export function buildHostCliMentionHint(
  connectorName: string,
  availability?: CliConnectorAvailability,
): string {
  const name = JSON.stringify(connectorName);
  if (!availability) {
    return `The user selected CLI connector ${name}, but it is not currently available for this request. Tell the user to enable or check this connector if it is required. Do not search for an MCP server or substitute another connector.`;
  }
  const { execution, commands, skillNames } = availability;
  const selection = `User explicitly selected CLI connector ${name} for this request. Available commands: ${quoteAll(commands)}.`;
  const end = 'No public MCP tool discovery is required for this connector.';
  if (skillNames.length === 0) {
    return `${selection} No Skill explains them: read what a command prints for --help before you use it. ${end}`;
  }
  const instruction =
    execution === 'skill-defined'
      ? 'Invoke the appropriate Skill from the names above first, then follow its execution instructions.'
      : 'First read the appropriate SKILL.md, then use these commands through Bash when relevant.';
  return `${selection} Available Skills: ${quoteAll(skillNames)}. ${instruction} ${end}`;
}

function quoteAll(texts: readonly string[]): string {
  return texts.map((text) => JSON.stringify(text)).join(', ');
}
