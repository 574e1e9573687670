/** What came with bash 4 and later. macOS has version 3.2, which reads most of it as an error. */
const laterSyntax =
  /\b(?:mapfile|readarray|coproc|globstar|lastpipe)\b|\b(?:declare|local|typeset) -[aA-Z]*[An]|\|&|&>>|;;?&(?!&)|\$\{\w+(?:\^|,|@[A-Z])|\[\[ -v\b|\[-\d+\]|\bwait -n|\bexec \{/g;
/** Until bash 4.1, a pattern such as "@(a|b)" is an error unless the shell has switched on "extglob" before. */
const pattern = /[=!]=\s*[^\s\]]*[@?+*!]\(/;

/** Returns the parts of a script that bash 3.2 does not understand. */
export function findLaterBash(script: string): string[] {
  const code = script.replaceAll(/^\s*#.*$/gm, '');
  const [before, ...after] = code.split(/^shopt -s .*\bextglob\b.*$/m);
  const patterns = (after.length > 0 ? before! : code).match(pattern) ?? [];
  return [...(code.match(laterSyntax) ?? []), ...patterns];
}
