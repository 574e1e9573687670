import { Puzzle } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import {
  DetailPage,
  DetailSection,
  FoldedSection,
} from '#renderer/platform/market/detail-page.tsx';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { toReadableName } from '#renderer/platform/skills/skill-list.ts';
import type {
  PluginCommandEntry,
  PluginFileTreeEntry,
  PluginProgram,
  PluginSkillEntry,
} from '#shared/plugins/plugin-records.ts';
import { PluginPrograms } from './plugin-programs.tsx';
import {
  DocumentDialog,
  DocumentLinks,
  type PluginDocuments,
  type ShownDocument,
} from './plugin-documents.tsx';

export interface PluginContents {
  skills: readonly PluginSkillEntry[];
  commands: readonly PluginCommandEntry[];
  programs?: readonly PluginProgram[];
  readme?: string | null;
  readmeEn?: string | null;
  fileTree?: readonly PluginFileTreeEntry[];
}

interface PluginDetailProps {
  title: string;
  description: string;
  iconUrl?: string;
  facts: readonly (string | null | undefined)[];
  actions?: ReactNode;
  contents?: PluginContents;
  documents: PluginDocuments;
  /** Shown while or instead of the contents. */
  status?: ReactNode;
  /** The section with the connectors. */
  connectors?: ReactNode;
  /** Returns what the user types to run a command. */
  nameCommand?: (command: PluginCommandEntry) => string;
  /** Given if the commands can be used. */
  onCommand?: (command: PluginCommandEntry) => void;
  onBack: () => void;
}

/** Says what a plugin brings and what it may do. */
export function PluginDetail(props: PluginDetailProps) {
  const { title, description, contents, documents, status, connectors } = props;
  const localized = useLocalized();
  const [shown, setShown] = useState<ShownDocument>();
  const readme = localized(contents?.readmeEn ?? contents?.readme, contents?.readme);
  return (
    <DetailPage
      title={title}
      icon={Puzzle}
      iconUrl={props.iconUrl}
      facts={props.facts}
      actions={props.actions}
      onBack={props.onBack}
    >
      <DetailSection title={t('skills.detail.about')} text={description} />
      {status}
      {contents && (
        <Commands
          commands={contents.commands}
          nameCommand={props.nameCommand}
          onCommand={props.onCommand}
        />
      )}
      {contents && <Skills skills={contents.skills} onOpen={setShown} />}
      {connectors}
      {contents?.programs && contents.programs.length > 0 && (
        <DetailSection title={t('plugins.programs')}>
          <PluginPrograms programs={contents.programs} />
        </DetailSection>
      )}
      <DetailSection title={t('plugins.reach')} text={t('plugins.reach.text')} />
      {readme && (
        <FoldedSection title={t('plugins.detail.about')}>
          <DocumentLinks documents={documents} path="README.md" onOpen={setShown}>
            <Markdown text={readme} />
          </DocumentLinks>
        </FoldedSection>
      )}
      {contents?.fileTree && contents.fileTree.length > 0 && (
        <FoldedSection title={t('plugins.files')}>
          <ul className="font-mono text-small text-muted">
            {contents.fileTree
              .filter(({ type }) => type === 'file')
              .map(({ path }) => (
                <li key={path} className="truncate py-0.5">
                  {path}
                </li>
              ))}
          </ul>
        </FoldedSection>
      )}
      {shown && (
        <DocumentDialog
          key={shown.path}
          documents={documents}
          shown={shown}
          onClose={() => setShown(undefined)}
        />
      )}
    </DetailPage>
  );
}

type CommandsProps = Pick<PluginDetailProps, 'nameCommand' | 'onCommand'> &
  Pick<PluginContents, 'commands'>;

function Commands({ commands, nameCommand = ({ name }) => name, onCommand }: CommandsProps) {
  const localized = useLocalized();
  if (commands.length === 0) return null;
  return (
    <DetailSection
      title={t('plugins.detail.commands')}
      text={onCommand && t('plugins.detail.commands.text')}
    >
      <List label={t('plugins.detail.commands')} isLabelHidden>
        {commands.map((command) => (
          <ListRow
            key={command.fileName}
            title={`${nameCommand(command)} ${command.argumentHint ?? ''}`}
            text={localized(
              command.descriptionEn ?? command.description,
              command.descriptionZh ?? command.description,
            )}
            onOpen={onCommand && (() => onCommand(command))}
          />
        ))}
      </List>
    </DetailSection>
  );
}

interface SkillsProps {
  skills: readonly PluginSkillEntry[];
  onOpen: (document: ShownDocument) => void;
}

function Skills({ skills, onOpen }: SkillsProps) {
  const localized = useLocalized();
  if (skills.length === 0) return null;
  return (
    <DetailSection title={t('plugins.detail.skills')} text={t('plugins.detail.skills.text')}>
      <List label={t('plugins.detail.skills')} isLabelHidden>
        {skills.map((skill) => {
          const readable = toReadableName(skill.name);
          const name = localized(skill.nameEn ?? readable, skill.nameCn ?? readable);
          const path = `skills/${skill.folderName}/SKILL.md`;
          return (
            <ListRow
              key={skill.folderName}
              title={name}
              text={localized(
                skill.descriptionEn ?? skill.description,
                skill.descriptionZh ?? skill.description,
              )}
              onOpen={() => onOpen({ title: name, path })}
            />
          );
        })}
      </List>
    </DetailSection>
  );
}

/** Lists the connectors of a plugin that is not installed. */
export function OfferedConnectors({
  connectors,
}: {
  connectors: readonly { id: string; name: string; required: boolean }[];
}) {
  if (connectors.length === 0) return null;
  return (
    <DetailSection
      title={t('plugins.detail.connectors')}
      text={t('plugins.detail.connectors.text')}
    >
      <List label={t('plugins.detail.connectors')} isLabelHidden>
        {connectors.map(({ id, name, required }) => (
          <ListRow
            key={id}
            title={name}
            text={required ? t('plugins.connector.required') : undefined}
          />
        ))}
      </List>
    </DetailSection>
  );
}
