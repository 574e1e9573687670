import type { RuleDocument } from './rule-candidate.ts';

/** Kept out of `String.raw`, in which the build cannot escape them. */
const chinese = { password: '密码|密钥', is: '：|是|为' };

/** Each finding interrupts the user, so these rules favour precision over coverage. */
const rules = [
  {
    name: 'api-key',
    pattern: String.raw`\b[sr]k[-_][A-Za-z0-9_-]{20,}`,
    keywords: ['sk-', 'sk_', 'rk_'],
    filter: String.raw`^\D*$`,
  },
  {
    name: 'cloud-access-key',
    pattern: String.raw`\b(?:(?:AKIA|ASIA)[A-Z0-9]{16}\b|AIza[\w-]{35}|LTAI[A-Za-z0-9]{12,24}\b)`,
    keywords: ['akia', 'asia', 'aiza', 'ltai'],
  },
  {
    name: 'access-token',
    pattern: String.raw`\b(?:gh[pousr]_\w{36,}|github_pat_\w{22,}|glpat-[\w-]{20,}|xox[abprs]-[\w-]{20,})`,
    keywords: ['ghp_', 'gho_', 'ghu_', 'ghs_', 'ghr_', 'github_pat_', 'glpat-', 'xox'],
  },
  {
    name: 'web-token',
    pattern: String.raw`\beyJ[\w-]{10,}\.eyJ[\w-]{10,}\.[\w-]{10,}`,
    keywords: ['.eyj'],
  },
  {
    name: 'bearer-token',
    pattern: String.raw`(?i)\bbearer ([\w.~+/-]{20,}=*)`,
    secretGroup: 1,
    keywords: ['bearer '],
    filter: String.raw`^\D*$`,
  },
  {
    name: 'private-key',
    pattern: String.raw`(?s)-----BEGIN [A-Z ]*PRIVATE KEY-----(?:[^-]|-[^-]){32,}(?:-----END [A-Z ]*PRIVATE KEY-----)?`,
    keywords: ['private key-----'],
  },
  {
    name: 'url-password',
    pattern: String.raw`://[^\s:/@]+:([^\s/@]{6,})@`,
    secretGroup: 1,
    keywords: ['://'],
    filter: String.raw`^[$<{%*]|^password$`,
  },
  {
    name: 'password',
    pattern: String.raw`(?i)(?:pass(?:word|wort|wd)|kennwort|secret|api[_ -]?key|access[_ -]?(?:key|token)|${chinese.password})["']?(?:[ \t](?:for|of|to|f\x{fc}r|zum?)[ \t][^.:;,=]{1,40}?)?[ \t]?(?:[:=]|is\b|ist\b|lautet\b|${chinese.is})[ \t]{0,2}["']?([!#-&*+\--:<-Z^_a-z~]{7,}[!#-&*+\-/-9<-Z^_a-z~])`,
    secretGroup: 1,
    keywords: [
      'password',
      'passwort',
      'kennwort',
      'passwd',
      'secret',
      'apikey',
      'api_key',
      'api-key',
      'api key',
      'access',
      '密码',
      '密钥',
    ],
    filter: String.raw`^\D*$|^[$<%]`,
  },
];

export const builtinRuleDocument: RuleDocument = {
  rules: rules.map((rule) => ({ ...rule, supportsEncryption: true })),
};
