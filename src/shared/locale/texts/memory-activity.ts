import type { Texts } from '../texts.ts';

/** The initial persona, and the titles under which the journal of the memory lists reflections and reviews. */
export const memoryActivityTexts = {
  'memory.persona': {
    en: 'You are {name}, the user’s assistant for office work.\n\n- Answer in the language that the user writes.\n- Be accurate, and say what you are not sure of.\n- Be brief and friendly. Lead with the result.',
    zh: '你是{name}，用户的办公助手。\n\n- 用用户使用的语言回答。\n- 力求准确，不确定的地方要说明。\n- 简洁友好，先说结果。',
  },
  'memory.confirm': { en: 'Remember this for all tasks?', zh: '要为所有任务记住这条内容吗？' },
  'memory.confirm.forget': {
    en: 'Forget this rule for all tasks?',
    zh: '要在所有任务中忘记这条规则吗？',
  },
  'memory.confirm.text': {
    en: 'A file, a page or a message may have suggested this.',
    zh: '这可能来自文件、网页或消息。',
  },
  'memory.reflection.memory.completed': { en: 'Tidied up the notes', zh: '已整理记忆笔记' },
  'memory.reflection.memory.no_change': {
    en: 'Checked the notes: nothing to tidy up',
    zh: '已检查记忆笔记，无需整理',
  },
  'memory.reflection.memory.rejected': {
    en: 'Kept the notes as they were, because tidying up would have lost facts',
    zh: '整理结果会丢失内容，已保留原有的记忆笔记',
  },
  'memory.reflection.memory.cancelled': {
    en: 'Stopped tidying up the notes',
    zh: '已停止整理记忆笔记',
  },
  'memory.reflection.memory.skipped': {
    en: 'The notes were not tidied up, because no suitable model is available',
    zh: '没有可用的模型，未整理记忆笔记',
  },
  'memory.reflection.memory.error': {
    en: 'Couldn’t tidy up the notes. Nothing was changed.',
    zh: '整理记忆笔记失败，内容未改动',
  },
  'memory.reflection.user.completed': { en: 'Tidied up the user profile', zh: '已整理用户偏好' },
  'memory.reflection.user.no_change': {
    en: 'Checked the user profile: nothing to tidy up',
    zh: '已检查用户偏好，无需整理',
  },
  'memory.reflection.user.rejected': {
    en: 'Kept the user profile as it was, because tidying up would have lost facts',
    zh: '整理结果会丢失内容，已保留原有的用户偏好',
  },
  'memory.reflection.user.cancelled': {
    en: 'Stopped tidying up the user profile',
    zh: '已停止整理用户偏好',
  },
  'memory.reflection.user.skipped': {
    en: 'The user profile was not tidied up, because no suitable model is available',
    zh: '没有可用的模型，未整理用户偏好',
  },
  'memory.reflection.user.error': {
    en: 'Couldn’t tidy up the user profile. Nothing was changed.',
    zh: '整理用户偏好失败，内容未改动',
  },
  'memory.review.memory.nothing': {
    en: 'Looked back at a task: nothing new to remember',
    zh: '已回顾任务，没有需要记住的新内容',
  },
  'memory.review.memory.saved': {
    en: {
      one: 'Remembered {count} thing from a task',
      other: 'Remembered {count} things from a task',
    },
    zh: '已从任务中记住 {count} 项内容',
  },
  'memory.review.skill.nothing': {
    en: 'Looked back at a task: no skill to suggest',
    zh: '已回顾任务，没有可建议的技能',
  },
  'memory.review.skill.suggested': {
    en: { one: 'Suggested {count} skill', other: 'Suggested {count} skills' },
    zh: '已建议 {count} 个技能',
  },
  'memory.review.failed': { en: 'Couldn’t look back at a task', zh: '回顾任务失败' },
} satisfies Texts;
