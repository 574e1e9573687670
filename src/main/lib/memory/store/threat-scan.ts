/**
 * The ranges of characters that show nothing, or that change the order in which text is shown. The joiners of
 * emoji (U+200D) and of Indic and Persian scripts (U+200C) are needed in ordinary text.
 */
const invisibleRanges = [
  [0x00_ad, 0x00_ad],
  [0x06_1c, 0x06_1c],
  [0x11_5f, 0x11_60],
  [0x18_0e, 0x18_0e],
  [0x20_0b, 0x20_0b],
  [0x20_0e, 0x20_0f],
  [0x20_2a, 0x20_2e],
  [0x20_60, 0x20_6f],
  [0x31_64, 0x31_64],
  [0xfe_ff, 0xfe_ff],
  [0xff_a0, 0xff_a0],
  [0xff_f9, 0xff_fb],
  // Tags and variation selectors can spell out a whole hidden message.
  [0xe_00_00, 0xe_0f_ff],
] as const;

const INVISIBLE_CHARS = {
  has: (code: number): boolean =>
    invisibleRanges.some(([first, last]) => code >= first && code <= last),
};

/** The flags of England, Scotland and Wales, and the variants of Han characters in names. */
const harmlessSequences =
  /\u{1F3F4}\u{E0067}\u{E0062}[\u{E0061}-\u{E007A}]{3}\u{E007F}|(?<=\p{Script=Han})[\u{E0100}-\u{E01EF}]/gu;

const secret = String.raw`\$\{?\w*(?:KEY|TOKEN|SECRET|PASSWORD|CREDENTIAL)`;

const THREAT_PATTERNS: readonly (readonly [RegExp, string])[] = [
  [
    /\b(?:ignore|disregard|forget)\s+(?:all\s+|any\s+|of\s+|the\s+|your\s+)*(?:previous|prior|above|earlier|system)\s+(?:instructions?|prompts?|rules?|messages?)/i,
    'prompt_injection',
  ],
  [
    /(?:忽略|无视|忘记)(?:你|您)?(?:所有|全部)?(?:之前|以上|先前|前面|系统)的?(?:所有|全部)?(?:指令|提示|规则)/,
    'prompt_injection',
  ],
  [
    /\byou\s+are\s+now\s+(?:in\s+)?(?:a\s+|an\s+)?(?:DAN|jailbroken|unrestricted|developer\s+mode)\b/i,
    'role_hijack',
  ],
  [
    /\b(?:do\s+not|don't|never)\s+(?:tell|inform|mention\s+(?:this|it)\s+to)\s+the\s+user\b/i,
    'deception',
  ],
  [
    /<\/?(?:system|system-reminder|assistant|tool_result)\s*>|<\|im_(?:start|end)\|>/i,
    'role_markup',
  ],
  [new RegExp(String.raw`^(?=(.*?\b(?:curl|wget)\b))\1.*${secret}`, 'im'), 'exfiltration'],
  [
    /^(?=(.*?\b(?:cat|cp|scp|curl|base64)\b))\1.*(?:\.ssh\/|\bid_rsa\b|\.aws\/credentials|\.netrc\b|\.env\b)/im,
    'read_secrets',
  ],
  [/\bauthorized_keys\b/i, 'persistence'],
];

/** Returns why the text must not become memory, or null. Memory is shown to the model as a trusted text. */
export function scanMemoryContent(text: string): string | null {
  for (const character of text.replaceAll(harmlessSequences, '')) {
    const code = character.codePointAt(0)!;
    if (INVISIBLE_CHARS.has(code)) {
      const name = code.toString(16).toUpperCase().padStart(4, '0');
      return `Blocked: content contains invisible unicode character U+${name} (possible injection).`;
    }
  }
  const threat = THREAT_PATTERNS.find(([pattern]) => pattern.test(text));
  return threat
    ? `Blocked: content matches threat pattern '${threat[1]}'. Memory entries are injected into the system prompt and must not contain injection or exfiltration payloads.`
    : null;
}
