import type { Texts } from '../texts.ts';

export const memoryTexts = {
  'memory.title': { en: 'Memory', zh: '记忆' },
  'memory.failure.gone': {
    en: 'This was changed or deleted elsewhere in the meantime. Your text is still here: save again to keep it as a new entry.',
    zh: '这项内容已在别处被修改或删除。您的文字仍在这里：再次保存即可存为新的记忆。',
  },
  'memory.failure.deleted': {
    en: 'This was changed elsewhere in the meantime. Check it before you delete it.',
    zh: '这项内容已在别处被修改。请确认后再删除。',
  },
  'memory.failure.full': {
    en: 'There is no room for this. Shorten it, or delete something else first.',
    zh: '空间不足。请缩短内容，或先删除其他记忆。',
  },
  'memory.failure.rejected': {
    en: 'This can’t be remembered, because it contains hidden characters or text that could mislead the agent. Write it differently.',
    zh: '无法记住这项内容，因为其中含有隐藏字符或可能误导助手的文字。请换一种写法。',
  },
  'memory.failure.invalid': {
    en: 'This can’t be saved, because it contains marks that separate entries. Remove lines such as “§”.',
    zh: '无法保存，因为其中含有用于分隔记忆的标记。请删除“§”之类的行。',
  },
  'memory.failure.cloud': {
    en: 'Your cloud memory can’t be reached, so nothing was saved. Check the connection and try again.',
    zh: '无法连接云端记忆，内容未保存。请检查网络后重试。',
  },
  'memory.failure.busy': {
    en: 'Memory is in use by another program. Try again in a moment.',
    zh: '记忆正在被其他程序使用，请稍后重试。',
  },

  'memory.suggestions.empty': { en: 'No suggestions right now', zh: '目前没有建议' },
  'memory.suggestions.empty.text': {
    en: 'When a task shows a way of working that you may need again, it appears here.',
    zh: '当某个任务中的工作方法可能再次用到时，会显示在这里。',
  },
  'memory.suggestions.new': {
    en: { one: '{count} skill suggestion', other: '{count} skill suggestions' },
    zh: '{count} 个技能建议',
  },
  'memory.suggestion.offer': {
    en: 'Work like this again? It could become the skill “{name}”.',
    zh: '以后还这样做？可以将其做成技能“{name}”。',
  },
  'memory.suggestion.offerUpdate': {
    en: 'What was new here could go into your skill “{name}”.',
    zh: '这里的新做法可以加入您的技能“{name}”。',
  },
  'memory.suggestion.create': { en: 'Create the skill', zh: '创建技能' },
  'memory.suggestion.update': { en: 'Update the skill', zh: '更新技能' },
  'memory.suggestion.dismiss': { en: 'Dismiss', zh: '忽略' },
  'memory.suggestion.open': { en: 'Open the task', zh: '打开任务' },
  'memory.suggestion.started': { en: 'Started in a task', zh: '已在任务中开始' },
  'memory.suggestion.changed.title': {
    en: '“{name}” has changed since this suggestion',
    zh: '“{name}”在提出建议后已被修改',
  },
  'memory.suggestion.changed.text': {
    en: 'The suggestion may no longer fit. The agent reads the skill again before it changes anything.',
    zh: '这条建议可能已不适用。助手在修改前会重新阅读该技能。',
  },
  'memory.suggestion.gone': {
    en: 'This suggestion is no longer open.',
    zh: '这条建议已失效。',
  },
  'memory.suggestion.prompt.create': {
    en: 'Create a skill named “{name}” for me. {summary}',
    zh: '请为我创建名为“{name}”的技能。{summary}',
  },
  'memory.suggestion.prompt.update': {
    en: 'Update my skill “{name}”. Read it first. {summary}',
    zh: '请更新我的技能“{name}”，先阅读它。{summary}',
  },
  'memory.suggestion.prompt.folder': {
    en: 'My skills are in this folder:',
    zh: '我的技能在此文件夹中：',
  },

  'memory.view': { en: 'View memory', zh: '查看记忆' },

  'memory.text': {
    en: 'The agent remembers what helps it in later tasks. You can read, change and delete everything here.',
    zh: '助手会记住对以后的任务有帮助的内容。您可以在这里查看、修改和删除全部记忆。',
  },
  'memory.on': { en: 'Use memory', zh: '使用记忆' },
  'memory.on.text': {
    en: 'While this is off, tasks begin without memory and nothing new is remembered. What is here stays.',
    zh: '关闭后，任务开始时不会带上记忆，也不会记住新内容。已有的记忆会保留。',
  },
  'memory.tabs': { en: 'Parts of the memory', zh: '记忆的各部分' },
  'memory.tab.remembered': { en: 'Remembered', zh: '已记住' },
  'memory.tab.instructions': { en: 'Instructions', zh: '指令' },
  'memory.tab.skills': { en: 'Skill suggestions', zh: '技能建议' },
  'memory.tab.activity': { en: 'Activity', zh: '动态' },

  'memory.search': { en: 'Search memory', zh: '搜索记忆' },
  'memory.add': { en: 'Add', zh: '添加' },
  'memory.more': { en: 'More options', zh: '更多操作' },
  'memory.user': { en: 'About you', zh: '关于您' },
  'memory.memory': { en: 'Notes', zh: '笔记' },
  'memory.daily': { en: 'Daily notes', zh: '每日记录' },
  'memory.empty': { en: 'Nothing remembered yet', zh: '还没有记忆' },
  'memory.empty.text': {
    en: 'Tell the agent in a task what it should remember, or add it here.',
    zh: '在任务中告诉助手要记住什么，或在这里添加。',
  },
  'memory.noMatch': { en: 'Nothing matches your search.', zh: '没有匹配的记忆。' },
  'memory.showMore': { en: 'Show more', zh: '显示更多' },
  'memory.showLess': { en: 'Show less', zh: '收起' },
  'memory.from': { en: 'From “{name}”', zh: '来自“{name}”' },
  'memory.unnamedTask': { en: 'Untitled task', zh: '未命名任务' },

  'memory.edit': { en: 'Edit “{text}”', zh: '编辑“{text}”' },
  'memory.delete': { en: 'Delete “{text}”', zh: '删除“{text}”' },
  'memory.delete.title': { en: 'Delete this from memory?', zh: '从记忆中删除这项内容？' },
  'memory.delete.action': { en: 'Delete', zh: '删除' },
  'memory.entry.new': { en: 'Add to memory', zh: '添加记忆' },
  'memory.entry.edit': { en: 'Edit memory', zh: '编辑记忆' },
  'memory.entry.text': { en: 'What should the agent remember?', zh: '需要助手记住什么？' },
  'memory.entry.missing': { en: 'Enter a text.', zh: '请输入内容。' },
  'memory.entry.target': { en: 'Where it belongs', zh: '归类' },
  'memory.entry.importance': { en: 'Importance', zh: '重要程度' },
  'memory.importance.critical': { en: 'Strict rule', zh: '必须遵守' },
  'memory.importance.normal': { en: 'Normal', zh: '普通' },
  'memory.importance.low': { en: 'Less important', zh: '次要' },
  'memory.save': { en: 'Save', zh: '保存' },

  'memory.export': { en: 'Export…', zh: '导出…' },
  'memory.exported': { en: 'Memory exported', zh: '记忆已导出' },
  'memory.deleteAll': { en: 'Delete everything…', zh: '全部删除…' },
  'memory.deleteAll.title': { en: 'Delete everything remembered?', zh: '删除全部记忆？' },
  'memory.deleteAll.text': {
    en: 'What the agent knows about you, its notes and the activity list are deleted. Your instructions stay. This cannot be undone.',
    zh: '助手对您的了解、它的笔记以及动态列表都会被删除，您的指令会保留。此操作无法撤销。',
  },
  'memory.deleteAll.action': { en: 'Delete everything', zh: '全部删除' },
  'memory.deletedAll': { en: 'Everything was deleted', zh: '已全部删除' },

  'memory.soul': { en: 'How the agent should be', zh: '助手应该是什么样的' },
  'memory.soul.text': {
    en: 'Its character, its tone and the way it answers.',
    zh: '它的性格、语气和回答方式。',
  },
  'memory.agents': { en: 'Always follow these instructions', zh: '始终遵循这些指令' },
  'memory.agents.text': {
    en: 'They apply to every task, for example “Write dates as 1 March 2026”.',
    zh: '适用于每个任务，例如“日期写成 2026 年 3 月 1 日”。',
  },
  'memory.instructions.off': {
    en: 'The agent follows these texts only while “Use memory” is on.',
    zh: '仅在开启“使用记忆”时，助手才会遵循这些内容。',
  },
  'memory.saved': {
    en: 'Saved. It applies from the next message.',
    zh: '已保存，从下一条消息起生效。',
  },
  'memory.saved.off': { en: 'Saved', zh: '已保存' },
  'memory.discard': { en: 'Discard changes', zh: '放弃修改' },
  'memory.conflict': {
    en: 'This text was changed elsewhere while you were editing. Nothing is lost: choose which version to keep.',
    zh: '您编辑期间，这段文字在别处被修改了。两个版本都在，请选择保留哪一个。',
  },
  'memory.conflict.other': { en: 'The other version', zh: '另一个版本' },
  'memory.conflict.empty': { en: '(empty)', zh: '（空）' },
  'memory.conflict.useOther': { en: 'Use the other version', zh: '使用另一个版本' },
  'memory.conflict.useMine': { en: 'Save my version', zh: '保存我的版本' },

  'memory.suggest': { en: 'Suggest skills', zh: '建议技能' },
  'memory.suggest.text': {
    en: 'After a task, an extra request asks the model whether its way of working is worth a skill.',
    zh: '任务结束后，会额外向模型发送一个请求，判断其中的工作方法是否值得做成技能。',
  },
  'memory.tidy': { en: 'Tidy up automatically', zh: '自动整理' },
  'memory.tidy.text': {
    en: 'From time to time, the agent merges and shortens what it has remembered, while no task runs.',
    zh: '在没有任务运行时，助手会不时合并和精简已记住的内容。',
  },
  'memory.tidy.now': { en: 'Tidy up now', zh: '立即整理' },
  'memory.tidied.completed': { en: 'The memory is tidied up', zh: '记忆已整理' },
  'memory.tidied.no_change': { en: 'There was nothing to tidy up', zh: '没有需要整理的内容' },
  'memory.tidied.skipped': {
    en: 'Nothing was tidied up, because no suitable model is available',
    zh: '没有可用的模型，未进行整理',
  },
  'memory.tidied.cancelled': {
    en: 'Nothing was tidied up, because a task is running. Try again when it has finished.',
    zh: '有任务正在运行，未进行整理。请在任务完成后重试。',
  },
  'memory.tidied.failed': {
    en: 'Tidying up did not work. Nothing was changed.',
    zh: '整理未成功，内容没有改动。',
  },
  'memory.learn': { en: 'Learn from finished tasks', zh: '从已完成的任务中学习' },
  'memory.learn.text': {
    en: 'After a task, an extra request asks the model what else is worth remembering.',
    zh: '任务结束后，会额外向模型发送一个请求，找出还值得记住的内容。',
  },
  'memory.learn.needsTidy': {
    en: 'Switch on “Tidy up automatically” to use this.',
    zh: '开启“自动整理”后才能使用。',
  },
  'memory.activity.recent': { en: 'Recent activity', zh: '最近动态' },
  'memory.activity.empty': {
    en: 'The agent has not tidied up or looked back at a task yet.',
    zh: '助手还没有整理记忆或回顾任务。',
  },
  'memory.activity.chart': {
    en: { one: '{count} change in the last 30 days', other: '{count} changes in the last 30 days' },
    zh: '最近 30 天有 {count} 次更改',
  },
  'memory.activity.totals': {
    en: 'In total: {saved} saved, {reflections} times tidied up, {reviews} tasks looked back at, {errors} failed',
    zh: '总计：保存 {saved} 次，整理 {reflections} 次，回顾任务 {reviews} 次，失败 {errors} 次',
  },
  'memory.activity.add': { en: 'Remembered: {text}', zh: '已记住：{text}' },
  'memory.activity.replace': { en: 'Changed: {text}', zh: '已修改：{text}' },
  'memory.activity.remove': { en: 'Forgot: {text}', zh: '已忘记：{text}' },
  'memory.activity.taskGone': { en: 'This task no longer exists.', zh: '该任务已不存在。' },

  'memory.cloud': { en: 'Keep memory in the cloud', zh: '将记忆保存到云端' },
  'memory.cloud.waiting': {
    en: 'Your memory can move to the cloud, so that it is the same on all your devices.',
    zh: '您的记忆可以迁移到云端，在所有设备上保持一致。',
  },
  'memory.cloud.skipped': {
    en: 'Your memory stays on this device only.',
    zh: '您的记忆仅保存在此设备上。',
  },
  'memory.cloud.syncing': {
    en: 'Your memory is moving to the cloud. You can go on working.',
    zh: '正在将记忆迁移到云端，您可以继续工作。',
  },
  'memory.cloud.failed': {
    en: 'Your memory could not be moved. Nothing is lost: it is still on this device.',
    zh: '记忆迁移失败。内容没有丢失，仍保存在此设备上。',
  },
  'memory.cloud.tooLarge': {
    en: 'The cloud has no room for all of it. Delete some entries and try again.',
    zh: '云端空间不足以保存全部记忆。请删除部分条目后重试。',
  },
  'memory.cloud.completed': {
    en: 'Your memory is the same on all your devices.',
    zh: '您的记忆在所有设备上保持一致。',
  },
  'memory.cloud.lastSynced': { en: 'Last updated: {time}', zh: '上次更新：{time}' },
  'memory.cloud.move': { en: 'Move to the cloud…', zh: '迁移到云端…' },
  'memory.cloud.sync': { en: 'Update now', zh: '立即更新' },
  'memory.cloud.skip': { en: 'Keep on this device', zh: '保留在此设备' },
  'memory.cloud.useCloud': { en: 'Use what is in the cloud…', zh: '使用云端的记忆…' },
  'memory.cloud.useCloud.title': {
    en: 'Use the memory from the cloud?',
    zh: '使用云端的记忆？',
  },
  'memory.cloud.useCloud.text': {
    en: 'It replaces the memory on this device, of which a copy stays in an archive.',
    zh: '它会取代此设备上的记忆，原有记忆会留存一份归档副本。',
  },
  'memory.cloud.useCloud.action': { en: 'Use it', zh: '使用' },
} satisfies Texts;
