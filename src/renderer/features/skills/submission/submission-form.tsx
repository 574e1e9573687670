import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { useId } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { TextArea, TextField } from '#renderer/platform/design/field.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { describeCategory } from '#renderer/platform/market/category-label.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { useSkillCategoryDictionary } from '../market/category-dictionary.ts';
import type { SubmissionDialogModel, SubmissionTarget } from './retained-dialog.ts';

export interface SubmissionValues {
  name: string;
  nameZh: string;
  description: string;
  category: string;
}

interface SubmissionFormProps extends SubmissionDialogModel<SubmissionValues> {
  target: SubmissionTarget;
  error?: string;
  onChange: (values: SubmissionValues) => void;
}

const noCategory = 'none';

/** Asks how a market should present the skill. */
export function SubmissionForm(props: SubmissionFormProps) {
  const { target, open, disabled, content: values, error, onChange, onOpenChange } = props;
  const formId = useId();
  const categories = useCategories(target);
  const isTeam = target === 'enterprise';
  const field = (name: keyof SubmissionValues) => ({
    value: values[name],
    disabled,
    onChange: (event: { target: { value: string } }) =>
      onChange({ ...values, [name]: event.target.value }),
  });
  return (
    <Dialog
      isOpen={open}
      onClose={() => onOpenChange(false)}
      title={t('extensions.submit.team.title', { name: values.name })}
      description={t(isTeam ? 'extensions.submit.team.text' : 'extensions.submit.market.text')}
      footer={
        <>
          <Button onClick={() => onOpenChange(false)}>{t('common.cancel')}</Button>
          <Button
            kind="primary"
            type="submit"
            form={formId}
            isBusy={open && disabled}
            disabled={isTeam && !values.name.trim()}
          >
            {t('extensions.submit.action')}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          event.preventDefault();
          if (!disabled) props.onSubmit();
        }}
      >
        {isTeam && <TextField label={t('extensions.submit.name')} {...field('name')} />}
        <TextField label={t('extensions.submit.nameZh')} {...field('nameZh')} />
        {isTeam && (
          <TextArea label={t('extensions.submit.description')} {...field('description')} />
        )}
        {categories.length > 0 && (
          <Select
            label={t('extensions.submit.category')}
            value={values.category || noCategory}
            options={[
              { value: noCategory, label: t('extensions.submit.noCategory') },
              ...categories,
            ]}
            onChange={(chosen) =>
              onChange({ ...values, category: chosen === noCategory ? '' : chosen })
            }
          />
        )}
        {error && (
          <p role="alert" className="text-danger">
            {error}
          </p>
        )}
      </form>
    </Dialog>
  );
}

/** Returns the categories of the chosen market. A market without any needs none. */
function useCategories(target: SubmissionTarget): { value: string; label: string }[] {
  const { marketplace } = useRpc();
  const language = useAtomValue(languageAtom);
  const localized = useLocalized();
  const dictionary = useSkillCategoryDictionary().data?.categories ?? [];
  const team = useQuery({
    ...marketplace.listEnterpriseCategories.queryOptions({ contentType: 'skills' }),
    enabled: target === 'enterprise',
  }).data;
  if (target === 'enterprise') {
    return (team?.categories ?? []).map(({ id, name, nameEn }) => ({
      value: id,
      label: localized(nameEn ?? name, name),
    }));
  }
  return dictionary.map((category) => ({
    value: category.code,
    label: describeCategory(category, language),
  }));
}
