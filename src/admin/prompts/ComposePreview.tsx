/*
 * Builds a trial request for one prompt route and shows the system prompt that comes back. The
 * chosen route decides which parameter fields appear; they write into one params record held by
 * the preview, and a separate text box holds runtime overrides as JSON. Pressing Compose checks
 * that JSON, sends route, params and overrides together, and stores the answer for display.
 * Changing the route clears the params and the answer but leaves the runtime text alone.
 */
import { useId, useState } from 'react';
import { Button } from '../../kit/Button';
import { Checkbox } from '../../kit/Checkbox';
import { SelectField } from '../../kit/Select';
import { SettingsField } from '../../kit/SettingsPanel';
import { copyTextToClipboard } from '../../platform/clipboard';
import type { JsonRecord } from '../../shared/json';
import { type ComposedPrompt, type PromptPreset, textOrEmpty } from '../../shared/promptOverrides';
import shared from '../admin.module.css';
import { Card } from '../parts';
import { AdminPromptsApi } from './AdminPromptsApi';
import { INVALID_JSON, JsonField, LineField, TextField } from './fields';
import { parseJsonField } from './promptEdits';
import styles from './prompts.module.css';
import type { PromptActivity } from './usePromptActivity';

/**
 * The route type is derived from these values, so a route added here also becomes a possible value
 * for the form's switch, which needs a matching case to show any fields.
 */
const COMPOSE_ROUTE_OPTIONS = [
  { value: 'outlook.summarize', label: 'Outlook: Summarize' },
  { value: 'outlook.rapidReplies', label: 'Outlook: Rapid Replies' },
  { value: 'outlook.rewriteDraft', label: 'Outlook: Rewrite Draft' },
  { value: 'outlook.composeEmail', label: 'Outlook: Compose Email' },
] as const;
type ComposeRoute = (typeof COMPOSE_ROUTE_OPTIONS)[number]['value'];

interface ComposeParamsFormProps {
  route: ComposeRoute;
  params: JsonRecord;
  presets: readonly PromptPreset[];
  onChange: (params: JsonRecord) => void;
}

/**
 * Holds no params itself: it shows what it is given and reports a whole new record for each edit.
 * The field names are the keys sent to the server, which is why the labels show them unchanged.
 */
function ComposeParamsForm({ route, params, presets, onChange }: ComposeParamsFormProps) {
  const id = useId();
  // Takes the name first and the value later, so the result can be passed straight to a field as
  // its handler. With params { replyCount: 3 }, set('subject')('Hi') reports { replyCount: 3,
  // subject: 'Hi' }.
  const set = (name: string) => (value: unknown) => onChange({ ...params, [name]: value });
  const text = (name: string, placeholder?: string) => (
    <LineField label={name} placeholder={placeholder} value={textOrEmpty(params[name])} onChange={set(name)} />
  );
  switch (route) {
    case 'outlook.summarize':
      return text('summaryType', 'brief | detailed');
    case 'outlook.rapidReplies':
      // An emptied number field gives Number(''), which is 0, and 0 is shown as blank again.
      // Without that fallback the field would jump to "0" as soon as it was cleared.
      return (
        <>
          <LineField
            label="replyCount"
            type="number"
            min={0}
            value={String(params.replyCount || '')}
            onChange={(count) => set('replyCount')(Number(count))}
          />
          {text('subject')}
        </>
      );
    case 'outlook.rewriteDraft': {
      // Presets without a key are left out, since the key is the value sent. The map also merges
      // repeated keys, so option values stay unique: two presets with the key "polish" give one
      // option with the later one's label. A preset without a label is listed by its key.
      const labels = new Map(presets.filter(({ key }) => key).map(({ key, label }) => [key, label || key]));
      // The empty value comes first so that a chosen preset can be unselected.
      const options = [['', '— Select preset —'] as const, ...labels].map(([value, label]) => ({ value, label }));
      return (
        <>
          <SettingsField label="preset" htmlFor={id}>
            <SelectField
              id={id}
              options={options}
              placeholder="— Select preset —"
              value={textOrEmpty(params.preset)}
              onValueChange={set('preset')}
            />
          </SettingsField>
          {text('customInstruction', 'Additional per-run instruction')}
          <JsonField
            label="constraints (JSON)"
            placeholder='{ "maxWords": 120 }'
            value={params.constraints}
            onChange={set('constraints')}
          />
        </>
      );
    }
    case 'outlook.composeEmail':
      // The box is ticked for exactly true, so an unset parameter shows as unticked and stays out
      // of the request until it is touched.
      return (
        <label className={shared.row} htmlFor={id}>
          <Checkbox id={id} checked={params.includeSignoff === true} onCheckedChange={set('includeSignoff')} />{' '}
          includeSignoff
        </label>
      );
  }
}

/** The prompt that the server composes from the stored set; unsaved edits are no part of it. */
export function ComposePreview({ presets, activity }: { presets: readonly PromptPreset[]; activity: PromptActivity }) {
  const routeId = useId();
  const [route, setRoute] = useState<ComposeRoute>('outlook.summarize');
  const [params, setParams] = useState<JsonRecord>({});
  // A reset also drops half-written JSON, which only its field holds.
  const [resets, setResets] = useState(0);
  // The count is used as the form's key, so raising it makes React mount a new form with empty
  // field state. Clearing the params alone would not be enough when they were already empty,
  // because no value would change.
  const resetParams = () => {
    setParams({});
    setResets(resets + 1);
  };
  const [runtimeText, setRuntimeText] = useState('');
  const [result, setResult] = useState<ComposedPrompt | null>(null);
  // Parsed anew on each render: null means invalid text, while a blank box gives an object whose
  // value is undefined. That is why the checks below test the object and not its value.
  const runtime = parseJsonField(runtimeText);

  const runComposePreview = () =>
    activity.run('compose', async () => {
      // The old answer goes first, so a failed run does not leave a prompt on screen that belongs
      // to earlier input.
      setResult(null);
      // Thrown inside the action, so invalid JSON takes the same path as a failed request and
      // nothing is sent.
      if (!runtime) throw new Error('Runtime overrides must be valid JSON');
      // A blank box and the JSON text null both send an empty object.
      setResult(await AdminPromptsApi.composePreview(route, params, runtime.value ?? {}));
      return 'Composed successfully';
    });

  const button = (label: string, onClick: () => unknown) => (
    <Button variant="outline" size="sm" onClick={onClick}>
      {label}
    </Button>
  );

  return (
    <div className={styles.stack}>
      <SettingsField label="routeName" htmlFor={routeId}>
        <SelectField
          id={routeId}
          options={COMPOSE_ROUTE_OPTIONS}
          value={route}
          onValueChange={(next) => {
            // Each route has its own parameter names, so values left from the previous route would
            // be sent along without a field to show them.
            setRoute(next);
            resetParams();
            setResult(null);
          }}
        />
      </SettingsField>
      <Card title="params" aside={button('Reset params', resetParams)}>
        <ComposeParamsForm key={resets} route={route} params={params} presets={presets} onChange={setParams} />
      </Card>
      <TextField
        label="runtime overrides (JSON)"
        className={styles.code}
        placeholder='{ "outlook.summarize": "Summarize in three sentences." }'
        spellCheck={false}
        aria-invalid={!runtime}
        note={!runtime && INVALID_JSON}
        value={runtimeText}
        onChange={setRuntimeText}
      />
      <div className={shared.row}>
        <Button size="sm" busy={activity.isRunning('compose')} onClick={runComposePreview}>
          Compose
        </Button>
        {button('Clear', () => setResult(null))}
        {button('Clear JSON', () => setRuntimeText(''))}
      </div>
      {result && (
        <Card
          title="systemPrompt"
          description={`name: ${result.name} | version: ${result.version}`}
          aside={button('Copy', () =>
            copyTextToClipboard(result.systemPrompt).catch(() => activity.fail('Failed to copy')),
          )}
        >
          <pre className={styles.prompt}>{result.systemPrompt}</pre>
        </Card>
      )}
    </div>
  );
}
