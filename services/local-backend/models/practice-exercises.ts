import type { Translator } from '#shared/locale/translate.ts';
import type { Conversation } from './conversation.ts';
import type { ModelAnswerInput } from './model-answer.ts';

export interface Practice extends Conversation {
  text: Translator;
  /** Where the system prompt wants results, with a trailing slash. Empty if it does not say. */
  resultFolder: string;
}

interface Exercise {
  /** Matches the messages that start the exercise. */
  pattern: RegExp;
  /** Returns the next step, given the tool results so far. */
  answer: (practice: Practice) => ModelAnswerInput;
}

const runPattern = /^(?:please )?(?:run|execute|运行|执行)\s*/i;

export const exercises: Exercise[] = [
  {
    pattern: /^fail\b|^失败/i,
    answer: ({ text, question }) => {
      const status = Number(/[45]\d\d/.exec(question)?.[0] ?? 500);
      return { error: { status, message: text('practiceModel.failure', { status }) } };
    },
  },
  {
    pattern: runPattern,
    answer: ({ text, question, outcomes: [outcome] }) => {
      if (outcome)
        return { text: text('practiceModel.commandDone', { result: quote(outcome.text) }) };
      const command = question.replace(runPattern, '').replaceAll('`', '');
      return callTool('Bash', { command, description: command });
    },
  },
  {
    pattern: /\bin Word\b|用 ?Word/i,
    answer: ({ text, resultFolder, outcomes: [skill, written] }) => {
      if (!skill) return callTool('Skill', { skill: 'docx' });
      const file = `${resultFolder}${text('practiceModel.sampleReport.file')}.docx`;
      if (written) return { text: text('practiceModel.reportWritten', { file }) };
      const [, folder = ''] = /The files of this skill are in "?([^"\n]+)/.exec(skill.text) ?? [];
      const [title, first, second, ...categories] = text('practiceModel.sampleReport.chart').split(
        '|',
      );
      const series = [
        { name: first, values: [190, 138, 181, 77] },
        { name: second, values: [206, 146, 170, 121] },
      ];
      const chart = JSON.stringify({ type: 'column', title, categories, series });
      const content = text('practiceModel.sampleReport', { chart });
      return callTool('Bash', {
        command: `node "${folder}/scripts/docx.mjs" create ${file} --overwrite <<'END'\n${content}\nEND`,
        description: text('practiceModel.sampleReport.step'),
      });
    },
  },
  {
    pattern: /\breport\b|报告/i,
    answer: ({ text, question, resultFolder, outcomes: [listing, written] }) => {
      const folder = folderIn(question) || resultFolder;
      const report = `${folder}practice-report`;
      if (!listing) return listFolder(folder && `/{*,${report}*}`);
      if (written) {
        const file = String(written.input.file_path);
        return { text: text('practiceModel.reportWritten', { file }) };
      }
      const paths = readPaths(listing.text);
      const earlier = paths.filter((file) => `/${file}`.includes(`/${report}`));
      const entries = folder ? paths.filter((file) => !earlier.includes(file)) : paths;
      const name = earlier.length > 0 ? `${report}-${earlier.length + 1}.md` : `${report}.md`;
      const content = [
        `# ${text('practiceModel.reportTitle')}`,
        entries.length > 0
          ? text('practiceModel.reportBody', { count: entries.length })
          : text('practiceModel.folderEmpty'),
        entries.map((entry) => `- ${nameOf(entry)}`).join('\n'),
      ];
      return callTool('Write', { file_path: name, content: `${content.join('\n\n').trim()}\n` });
    },
  },
  {
    // A request to make or change something must not be answered with a list.
    pattern:
      /^list\b|^(?!.*\b(?:write|letter|make|create|change|summari[sz]e|tidy)\b).*\b(?:files|folder)\b|列出|文件/i,
    answer: ({ text, outcomes: [listing] }) => {
      if (!listing) return listFolder();
      const entries = readPaths(listing.text);
      if (entries.length === 0) return { text: text('practiceModel.folderEmpty') };
      const result = quote(entries.map(nameOf).join('\n'));
      return { text: text('practiceModel.filesListed', { count: entries.length, result }) };
    },
  },
  {
    pattern: /\bask me\b|\bquestion\b|问我|提问/i,
    answer: ({ text, outcomes: [outcome] }) => {
      if (outcome) return { text: text('practiceModel.answered', { result: quote(outcome.text) }) };
      const question = {
        question: text('practiceModel.question'),
        header: text('practiceModel.questionHeader'),
        options: [
          {
            label: text('practiceModel.optionReport'),
            description: text('practiceModel.optionReportDetail'),
          },
          {
            label: text('practiceModel.optionNothing'),
            description: text('practiceModel.optionNothingDetail'),
          },
        ],
        multiSelect: false,
      };
      return callTool('AskUserQuestion', { questions: [question] });
    },
  },
  {
    pattern: /\bthink\b|思考/i,
    answer: ({ text }) => ({
      thinking: text('practiceModel.thinking'),
      text: text('practiceModel.thought'),
    }),
  },
  {
    pattern: /\bmarkdown\b|\btable\b|表格/i,
    answer: ({ text }) => ({ text: text('practiceModel.markdown') }),
  },
  {
    pattern: /\bslow(?:ly)?\b|慢慢/i,
    answer: ({ text }) => ({ text: Array.from(text('practiceModel.slow')), pause: 40 }),
  },
];

function callTool(name: string, input: Record<string, unknown>): ModelAnswerInput {
  return { toolCalls: [{ name, input }] };
}

function listFolder(pattern = ''): ModelAnswerInput {
  return callTool('Glob', { pattern: pattern || '/*' });
}

/** Returns the paths in a Glob result, which holds a sentence instead when there are no files. */
function readPaths(text: string): string[] {
  return text.split('\n').filter((line) => !/^(?:|No files found\.|\[.* more lines\])$/.test(line));
}

function nameOf(file: string): string {
  return file.slice(file.lastIndexOf('/') + 1);
}

const namedFolders = [
  /\b(?:in|into|to) (?:the |a )?(?:new )?(?:sub)?folder (?:called |named )?["'“`]?([\w-][\w./-]*)/i,
  /\b(?:in|into|to) (?:the )?["'“`]?([\w-][\w./-]*)["'”`]? (?:sub)?folder\b/i,
  /(?:写到|写入|放到|存到|保存到|在)(?:子)?文件夹[“"「]?([^“”"「」\s，。、]+)/,
  /(?:写到|写入|放到|存到|保存到|在)[“"「]?([^“”"「」\s，。、]+?)[”"」]?(?:子)?文件夹/,
];

/**
 * Returns the folder that the user names, with a trailing slash, or an empty string for the task's own folder.
 */
function folderIn(question: string): string {
  const names = namedFolders.flatMap((pattern) => pattern.exec(question)?.[1] ?? []);
  const name = names.find((found) => !/^(?:this|the|that|same|这个|该|此)$|\.\./i.test(found));
  return name ? `${name.replace(/(?<![./])[./]+$/, '')}/` : '';
}

/** Wraps the text in a fence of four backticks, so that a fence inside it does not end the block. */
export function quote(text: string): string {
  return `\`\`\`\`\n${text}\n\`\`\`\``;
}
