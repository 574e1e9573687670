import type { Texts } from '../texts.ts';

export const recordingsTexts = {
  'recordings.title': { en: 'Troubleshooting', zh: '故障排查' },

  'recordings.record': { en: 'Record how the agent works', zh: '记录助手的工作过程' },
  'recordings.record.text': {
    en: 'Helps support find a problem. A recording holds the kinds, number and times of the steps, but never your messages, files or the answers. It stays on this computer until you export it.',
    zh: '帮助支持人员定位问题。记录只包含步骤的类型、数量和时间，绝不包含您的消息、文件或回答。在您导出之前，记录只保存在这台电脑上。',
  },
  'recordings.list': { en: 'Recordings', zh: '记录' },
  'recordings.none': { en: 'No recordings yet', zh: '还没有记录' },
  'recordings.none.text': {
    en: 'Switch recording on, then repeat the request that went wrong.',
    zh: '请先开启记录，再重复出现问题的请求。',
  },
  'recordings.status.running': { en: 'Running', zh: '进行中' },
  'recordings.status.completed': { en: 'Completed', zh: '已完成' },
  'recordings.status.failed': { en: 'Failed', zh: '失败' },
  'recordings.status.cancelled': { en: 'Stopped', zh: '已停止' },
  'recordings.status.interrupted': { en: 'Interrupted', zh: '已中断' },
  'recordings.events': {
    en: { one: '{count} event', other: '{count} events' },
    zh: '{count} 个事件',
  },
  'recordings.loading': { en: 'Loading the recording…', zh: '正在加载记录…' },
  'recordings.earlier': { en: 'Show earlier events', zh: '显示更早的事件' },
  'recordings.openFolder': { en: 'Open folder', zh: '打开文件夹' },
  'recordings.export': { en: 'Export', zh: '导出' },
  'recordings.export.named': { en: 'Export the recording of {name}', zh: '导出 {name} 的记录' },
  'recordings.saved': { en: 'Saved as {path}', zh: '已保存为 {path}' },
  'recordings.clear': { en: 'Delete all', zh: '全部删除' },
  'recordings.clear.title': { en: 'Delete all recordings?', zh: '删除所有记录？' },
  'recordings.busy': {
    en: 'A recording is still running. Try again when the agent has finished.',
    zh: '仍有记录正在进行，请在助手完成后重试。',
  },
} satisfies Texts;
