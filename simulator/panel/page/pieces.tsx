/*
 * Holds the building blocks of the panel's pages: cards, rows of controls, text inputs and lists
 * of records. The choices, the switch and the text rows keep no state: they show the value they
 * are given and report a change through their callback, so the caller has to pass the new value
 * back before it shows. TextEntry is the exception and keeps its own draft until it is sent. A
 * card also announces its title through the CardList context for as long as it is mounted.
 */
import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';

/** Told of each card on the page; what it answers, when the card has gone. */
export const CardList = createContext<(title: string) => () => void>(() => () => undefined);

export function Card({ title, aside, children }: { title: string; aside?: ReactNode; children: ReactNode }) {
  const list = useContext(CardList);
  // The function that the list answers serves as the effect's cleanup, so a card signs off when it
  // goes or when its title changes. A provider has to pass the same function on each render; a new
  // one would sign every card off and on again.
  useEffect(() => list(title), [list, title]);
  return (
    <section className="card" id={title} aria-label={title}>
      <header>
        <h2>{title}</h2>
        {aside && <span className="aside">{aside}</span>}
      </header>
      {children}
    </section>
  );
}

/** A row of buttons of which one is on. */
export function Choice<Value extends string>(props: {
  label: string;
  /**
   * Null leaves all buttons unpressed.
   */
  value: Value | null;
  options: Readonly<Record<Value, string>>;
  onChoose(value: Value): void;
}) {
  const { label, value, options, onChoose } = props;
  return (
    <fieldset className="choice">
      <legend className="hidden">{label}</legend>
      {(Object.keys(options) as Value[]).map((option) => (
        <button type="button" key={option} aria-pressed={option === value} onClick={() => onChoose(option)}>
          {options[option]}
        </button>
      ))}
    </fieldset>
  );
}

/** One of several, in a row of its own. */
export function Select<Value extends string>(props: {
  label: string;
  value: Value | null;
  options: Readonly<Record<Value, string>>;
  onChoose(value: Value): void;
}) {
  // The keys of the options are the values and their texts are the labels; the order of the keys
  // is the order on the page. Object.keys is typed as string[], hence the cast below.
  const { label, value, options, onChoose } = props;
  // Null becomes an empty string, which stands for no choice as long as the options have no such
  // key.
  return (
    <label className="row">
      <span>{label}</span>
      <select value={value ?? ''} onChange={({ target }) => onChoose(target.value as Value)}>
        {(Object.keys(options) as Value[]).map((option) => (
          <option key={option} value={option}>
            {options[option]}
          </option>
        ))}
      </select>
    </label>
  );
}

/**
 * The state shown is the one passed in; a click only reports the opposite one, and the switch
 * moves once the caller passes that back.
 */
export function Switch({ label, isOn, onChange }: { label: string; isOn: boolean; onChange(isOn: boolean): void }) {
  return (
    <label className="row">
      <span>{label}</span>
      <input
        type="checkbox"
        role="switch"
        aria-checked={isOn}
        checked={isOn}
        onChange={({ target }) => onChange(target.checked)}
      />
    </label>
  );
}

/** A text in a row of its own, for what the buttons below it do. */
export function TextRow(props: { label: string; value: string; onChange(text: string): void }) {
  const { label, value, onChange } = props;
  return (
    <label className="row">
      <span>{label}</span>
      <input type="text" value={value} onChange={({ target }) => onChange(target.value)} />
    </label>
  );
}

/** Says inside what belongs there. */
export function TextField(props: { label: string; value: string; onChange(text: string): void }) {
  const { label, value, onChange } = props;
  return (
    <div className="entry">
      <input aria-label={label} placeholder={label} value={value} onChange={({ target }) => onChange(target.value)} />
    </div>
  );
}

/**
 * The initial text is read at the first render only. A later change of it does not replace what
 * has been typed; for that the component needs a new key.
 */
export function TextEntry({ label, initial, onSend }: { label: string; initial: string; onSend(text: string): void }) {
  const [text, setText] = useState(initial);
  return (
    <form
      className="entry"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // Reached only with some text, because the required input makes the browser hold back an
        // empty form. The text stays in the input after sending.
        onSend(text);
      }}
    >
      <input aria-label={label} required value={text} onChange={({ target }) => setText(target.value)} />
      <button type="submit">Send</button>
    </form>
  );
}

export const Empty = ({ children }: { children: ReactNode }) => <p className="empty">{children}</p>;

/**
 * How many records a list shows at most.
 */
const SHOWN = 8;

interface Line {
  key: string;
  title: string;
  /**
   * Any content, not just text, so that a record can show photos or links here.
   */
  detail: ReactNode;
  state: string;
  isGood: boolean;
  buttons?: ReactNode;
}

/** The first of some records, each with its state and with what can be done to it. */
export function Lines({ title, lines, none }: { title: string; lines: Line[]; none: string }) {
  // The caller decides the order, since only the first records are shown: of 12 lines, the last 4
  // are left out without a notice. With no lines, the heading stays and the text for none appears
  // below it.
  return (
    <>
      <h3>{title}</h3>
      {lines.length === 0 && <Empty>{none}</Empty>}
      <ul className="lines">
        {lines.slice(0, SHOWN).map(({ key, title: text, detail, state, isGood, buttons }) => (
          <li key={key}>
            <b>{text}</b>
            <em className={isGood ? 'good' : 'waiting'}>{state}</em>
            <span>{detail}</span>
            {buttons && <div className="buttons">{buttons}</div>}
          </li>
        ))}
      </ul>
    </>
  );
}

/**
 * The address is the key of each photo, so one list must not hold the same address twice. The
 * number in the alternative text counts from 1.
 */
export function Photos({ addresses }: { addresses: readonly string[] }) {
  return (
    <span style={{ display: 'flex', flexWrap: 'wrap', gap: 6 }}>
      {addresses.map((address, at) => (
        <a key={address} href={address} target="_blank" rel="noreferrer">
          <img src={address} alt={`Evidence ${at + 1}`} height={56} />
        </a>
      ))}
    </span>
  );
}
