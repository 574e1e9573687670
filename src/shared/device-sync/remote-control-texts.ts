import type { Texts } from '#shared/locale/texts.ts';

/** What remote clients show of a turn that has made many tool calls. */
export const mainTexts = {
  'remoteControl.budget.header': { en: 'Continue?', zh: '继续？' },
  'remoteControl.budget.question': {
    en: 'The agent has made {count} tool calls; it asks after every {threshold}. Should it continue?{recent}',
    zh: '助手已调用 {count} 次工具；每 {threshold} 次会询问一次。要继续吗？{recent}',
  },
  'remoteControl.budget.recentSuffix': {
    en: ' Most recently: {recent}',
    zh: '最近使用：{recent}',
  },
  'remoteControl.budget.continue': { en: 'Continue', zh: '继续' },
  'remoteControl.budget.stop': { en: 'Stop the task', zh: '停止任务' },
  'remoteControl.localTurnFailed': {
    en: 'The task on this computer failed',
    zh: '本地会话执行失败',
  },
} satisfies Texts;
