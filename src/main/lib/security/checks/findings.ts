import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { RuleResolution } from '../detector/rule-candidate.ts';
import type { Finding, ScanText } from '../detector/scan-protocol.ts';
import { listStrings } from '../vault/replace-strings.ts';

export interface Submission {
  prompt?: string;
  userMessageParts?: readonly UserMessagePart[];
  initialMessageParts?: readonly UserMessagePart[];
  runtimeReminders?: readonly string[];
}

const excerptLength = 600;

export function toScanText(id: string, text: string): ScanText {
  return { id, text, attributes: { path: '' } };
}

/** Returns the texts of a message that the model would read. */
export function extractSensitiveText(submission: Submission): ScanText[] {
  const { prompt, runtimeReminders = [] } = submission;
  const lines = prompt ? [prompt] : [];
  const files: ScanText[] = [];
  for (const [index, part] of (
    submission.userMessageParts ??
    submission.initialMessageParts ??
    []
  ).entries()) {
    if (part.type === 'file-content') {
      if (part.content) files.push(toScanText(`file-${index}`, part.content));
    } else {
      lines.push(...readPart(part).filter((text) => text !== '' && text !== prompt));
    }
  }
  lines.push(...runtimeReminders);
  return lines.length > 0 ? [toScanText('body', lines.join('\n')), ...files] : files;
}

function readPart(part: UserMessagePart): string[] {
  if (part.type === 'text') return [part.text];
  if (part.type === 'pasted-text-content') return [part.text ?? '', part.content ?? ''];
  if (part.type === 'link') return [part.href];
  return part.type === 'data-annotation' ? listStrings(part.data) : [];
}

/** Sorts the findings by the action of their rules. */
export function planSensitiveActions(findings: readonly Finding[], resolution: RuleResolution) {
  const withAction = (wanted: string) =>
    findings.filter(({ ruleId }) => resolution.actionOf(ruleId).action === wanted);
  const idsOf = (list: readonly Finding[]) => [...new Set(list.map(({ ruleId }) => ruleId))];
  const [deny, replace, prompt] = [withAction('deny'), withAction('replace'), withAction('prompt')];
  return {
    deny,
    replace,
    prompt,
    ruleIds: idsOf(findings),
    promptRuleIds: idsOf(prompt),
    explicitReplaceRuleIds: idsOf(replace).filter(
      (ruleId) => resolution.actionOf(ruleId).isExplicit,
    ),
  };
}

/** Joins the texts, with an asterisk for each character of a finding. */
export function maskSensitivePreview(
  texts: readonly ScanText[],
  findings: readonly Finding[],
): string {
  const mask = ({ id, text }: ScanText): string => {
    const ranges = findings
      .filter(({ partId }) => partId === id)
      .flatMap((finding) => [finding, ...finding.related]);
    const bytes = Buffer.from(text);
    let [masked, position] = ['', 0];
    for (const { startByte, endByte } of ranges.toSorted((a, b) => a.startByte - b.startByte)) {
      const [start, end] = [Math.max(position, startByte), Math.max(position, endByte)];
      masked +=
        bytes.toString('utf8', position, start) +
        '*'.repeat(bytes.toString('utf8', start, end).length);
      position = end;
    }
    return masked + bytes.toString('utf8', position);
  };
  return texts.map(mask).join('\n');
}

/** Returns the part of a masked preview around its first secret. */
export function excerptPreview(preview: string): string {
  const start = Math.max(0, preview.indexOf('****') - excerptLength / 3);
  return preview.slice(start, start + excerptLength);
}
