/*
 * Lays out settings pages: a panel with a header and a body, titled sections within it, and the
 * fields, buttons, status messages and cards that fill them. The components hold no state and take
 * what they show from their props. Their class names are plain global strings from the imported
 * style sheet, so a name changed here must change there too. Panels and sections wrap their
 * `actions` in the same `SettingsActions` row.
 */
import { CircleAlert, CircleCheck } from 'lucide-react';
import { type ComponentProps, type ReactNode, useId } from 'react';
import { Button, type ButtonProps } from './Button';
import { cx } from './cx';
import './SettingsPanel.css';
import { StatePanel } from './States';

interface SettingsPanelProps {
  icon: ReactNode;
  title: string;
  description?: ReactNode;
  /** Buttons at the end of the header. */
  actions?: ReactNode;
  /** While set, this text stands in place of the body. */
  loading?: string | false;
  className?: string;
  children?: ReactNode;
}

/** The skeleton that every panel of the settings page is drawn in. */
export function SettingsPanel({ icon, title, description, actions, loading, className, children }: SettingsPanelProps) {
  // While `loading` holds a text, the children are not rendered, so state kept inside them is lost
  // and starts anew afterwards. Header and actions stay. An empty string counts as not loading.
  return (
    <div className={cx('settings-panel', className, loading && 'settings-loading')}>
      <div className="settings-panel-header">
        <span className="settings-panel-icon" aria-hidden>
          {icon}
        </span>
        <div className="settings-panel-heading">
          <h2 className="settings-panel-title">{title}</h2>
          {description && <p className="settings-panel-description">{description}</p>}
        </div>
        {actions && <SettingsActions>{actions}</SettingsActions>}
      </div>
      {loading ? <StatePanel state="loading" text={loading} /> : <div className="settings-panel-body">{children}</div>}
    </div>
  );
}

/**
 * The `title` attribute of HTML takes only a string; it is left out so that `title` can be any
 * node here.
 */
interface SettingsSectionProps extends Omit<ComponentProps<'section'>, 'title'> {
  title: ReactNode;
  description?: ReactNode;
  /** Buttons or a switch at the end of the header. */
  actions?: ReactNode;
}

export function SettingsSection({ title, description, actions, className, children, ...props }: SettingsSectionProps) {
  // Several sections may stand on one page, so the id that ties the heading to its section has to
  // be generated.
  const titleId = useId();
  return (
    <section className={cx('settings-section', className)} aria-labelledby={titleId} {...props}>
      <div className="settings-section-header">
        <div className="settings-panel-heading">
          <h3 id={titleId} className="settings-section-title">
            {title}
          </h3>
          {description && <p className="settings-section-description">{description}</p>}
        </div>
        {actions && <SettingsActions>{actions}</SettingsActions>}
      </div>
      {children}
    </section>
  );
}

/** How the last action went. Screen readers announce it when it appears. */
interface SettingsStatusProps extends Pick<ComponentProps<'div'>, 'ref' | 'children'> {
  /**
   * Decides the class, the icon and the role together: "error" becomes an `alert`, which
   * interrupts a screen reader, and "success" a `status`, which waits its turn.
   */
  type: 'error' | 'success';
}

export function SettingsStatus({ type, ref, children }: SettingsStatusProps) {
  return (
    <div ref={ref} className={cx('settings-status', type)} role={type === 'error' ? 'alert' : 'status'}>
      {type === 'error' ? <CircleAlert aria-hidden /> : <CircleCheck aria-hidden />}
      <div>{children}</div>
    </div>
  );
}

export function SettingsActions({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cx('settings-actions', className)} {...props} />;
}

/**
 * `variant` and `size` are closed to callers, since the tone picks the first and the second is
 * fixed.
 */
type SettingsActionButtonProps = Omit<ButtonProps, 'variant' | 'size'> & { tone?: 'primary' | 'danger' };

/**
 * "primary" gives the filled `default` variant. "danger" and no tone both give `outline`; danger
 * differs by the class of that name, which the style sheet can colour.
 */
export function SettingsActionButton({ tone, className, ...props }: SettingsActionButtonProps) {
  return (
    <Button
      variant={tone === 'primary' ? 'default' : 'outline'}
      size="sm"
      className={cx('settings-action-button', tone, className)}
      {...props}
    />
  );
}

/**
 * `htmlFor` must equal the `id` of the control passed as a child, for example that of a
 * `SelectField`. Only then does the label name it.
 */
interface SettingsFieldProps {
  label: ReactNode;
  /** The id of the control inside. */
  htmlFor: string;
  hint?: ReactNode;
  /** Puts the control beside the label, as a switch needs. */
  inline?: boolean;
  className?: string;
  children: ReactNode;
}

/**
 * The hint comes after the control in the document, also when `inline` sets label and control side
 * by side.
 */
export function SettingsField({ label, htmlFor, hint, inline, className, children }: SettingsFieldProps) {
  return (
    <div className={cx('settings-field', inline && 'settings-field-inline', className)}>
      <label htmlFor={htmlFor}>{label}</label>
      {children}
      {hint && <p className="settings-field-hint">{hint}</p>}
    </div>
  );
}

/**
 * Further attributes go on the `div`; a given class is added to the card's own.
 */
export function SettingsInfoCard({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cx('settings-info-card', className)} {...props} />;
}
