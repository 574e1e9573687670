/** What came with bash 4 and later. macOS has version 3.2, which reads most of it as an error. */
const laterBash = [
  String.raw`\b(?:mapfile|readarray|coproc [{(A-Z])`,
  String.raw`\bshopt -.*\b(?:globstar|inherit_errexit|lastpipe)\b`,
  String.raw`\b(?:declare|local|typeset) (?:-\w+ )*-\w*[AIglnu]`,
  String.raw`\|& ?[\w"'$]|&>>|;;?&(?=\s)`,
  String.raw`\$\{!?\w+(?:\[[^\]]*\])?(?:\^|,|@[A-Za-z]\})`,
  // A negative length or index.
  String.raw`\$\{\w+(?:\[[^\]]*\])?:[^:}]*: *-|\b\w+\[ ?-\d+\]`,
  String.raw`(?:\[\[?|\btest|&&|\|\|) (?:! )?-[vR] `,
  String.raw`\bwait -\w`,
  String.raw`(?<![$\w])\{\w+\}[<>]`,
  String.raw`%\([^)]*\)T`,
  String.raw`\bread (?:-\w+ )*-(?:\w*[Ni]|t ?\d*\.)`,
  String.raw`\$\{?(?:BASHPID|EPOCH\w+|SRANDOM)\b`,
  String.raw`\{(?:0\d+\.\.\d+|-?\d+\.\.-?\d+\.\.-?\d+)\}`,
  String.raw`\$'[^']*\\[uU]`,
  // The first pattern ends the substitution, unless it has an opening parenthesis too.
  String.raw`\$\((?!\()[^()]*\bcase [^()]* in\s+(?!\()[^()]*\)`,
];

/** The tools of macOS come from BSD, and lack options and programs of GNU's. */
const gnuTools = [
  String.raw`\be?grep (?:-\w+ )*-\w*P`,
  String.raw`\bsed (?:-\w+ )*-\w*[iz]\b(?! '')`,
  String.raw`\bstat -\w*c`,
  String.raw`\bdate (?:-\w+ )*-d`,
  String.raw`\bbase64 -w`,
  String.raw`\bhead -[cn] ?-`,
  String.raw`\bfind [^|;]*-printf`,
  String.raw`\b(?:flock|md5sum|nproc|setsid|sha\d+sum|tac|timeout) (?=[-"$/\d])`,
];
const missing = new RegExp([...laterBash, ...gnuTools].join('|'), 'g');
/** Until bash 4.1, a pattern such as "@(a|b)" is an error unless the shell has switched on "extglob" before. */
const pattern = /[=!]=\s*[^\s\]]*[@?+*!]\(/;

/** Returns the parts of a shell script that do not work on macOS. */
export function findMissingOnMac(script: string): string[] {
  const code = script.replaceAll(/^\s*#[ !].*$/gm, '');
  const [before, ...after] = code.split(/^shopt -s .*\bextglob\b.*$/m);
  const patterns = (after.length > 0 ? before! : code).match(pattern) ?? [];
  return [...(code.match(missing) ?? []), ...patterns];
}
