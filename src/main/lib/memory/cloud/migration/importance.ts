import type { MemoryImportance } from '#shared/memory/memory-records.ts';

const critical = [
  /不要|禁止|必须|始终|严禁|务必|一定要|偏好|喜欢|习惯|时区|沟通风格/,
  /(?:always|never|must|do\s+not|prefers?|usually)(?!\w)/,
  /timezone|language|cod(?:ing|e)\s+style/,
];
const low = [
  /今天|昨天|明天|临时|一次性|完成了|已解决/,
  /(?:currently|debugging)\s|one-time|resolved/,
  /created\s.{0,500}feature|fixed\s.{0,500}bug/,
  /\b\d{4}[-/]\d{1,2}[-/]\d{1,2}\b/,
];

/** Returns how important an entry from before there were importances is, judging by its words. */
export function legacyMigrationImportance(text: string): MemoryImportance {
  const lower = text.toLowerCase();
  if (critical.some((pattern) => pattern.test(lower))) return 'critical';
  return low.some((pattern) => pattern.test(lower)) ? 'low' : 'normal';
}
