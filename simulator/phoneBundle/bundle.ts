import { readFileSync } from 'node:fs';
import { SourceMap, type SourceMapping } from 'node:module';
import { join, resolve } from 'node:path';

const FOLDER = resolve(__dirname, '../../dist/phone');
const ENTRY = '/index.ts';
const MODULE = /^__d\(/gm;
const START = /^__r\(0\);$/m;
/** Under these names packages keep their code a second time, for other ways to load it. */
const FORM = /\/(cjs|commonjs|es|esm|mjs|module)(?=\/)/;
const PACKAGE = /.*\/node_modules\/((?:@[^/]+\/)?[^/]+)/;
/** Frames that are on the way to everything. */
const BEATEN_TRACK = /\/metro-runtime\/|\/invariant\/|\/ReactFabric-prod\.js|\/scheduler\/|<anonymous>/;
const PLACE = /\bindex\.android\.bundle:(\d+):(\d+)/g;
const MOST_LINES = 15;

export type PhoneBundle = ReturnType<typeof readPhoneBundle>;

/** The application as an Android phone installs it, but as JavaScript. `setup.js` makes it. */
export function readPhoneBundle() {
  const { fileMetadata } = JSON.parse(readFileSync(join(FOLDER, 'metadata.json'), 'utf8'));
  const path = join(FOLDER, fileMetadata.android.bundle);
  const code = readFileSync(path, 'utf8');
  // Too large to be kept for errors that may never come.
  const readMap = () => JSON.parse(readFileSync(`${path}.map`, 'utf8'));
  const named: string[] = readMap().sources;
  // The modules are numbered in their order. The scripts before them have sources, too.
  const sources = named.slice(named.indexOf(ENTRY));
  if (sources[0] !== ENTRY || sources.length !== code.match(MODULE)?.length || !START.test(code)) {
    throw new Error('The bundler no longer numbers its modules as this relies on');
  }
  let places: SourceMap | null = null;

  return {
    code,
    /** Everything but the application's own start. */
    library: code.replace(START, ''),
    numberOf(source: string): number {
      const number = sources.indexOf(source);
      if (number < 0) throw new Error(`The bundle has no ${source}`);
      return number;
    },
    /** Packages of which a module is there in two forms, each with a state of its own. */
    packagesInTwoForms(): string[] {
      const forms = new Map<string, string>();
      const doubles = sources.filter((source) => {
        const name = source.replace(FORM, '').replace(/\.\w+$/, '');
        const isDouble = (forms.get(name) ?? source) !== source;
        if (FORM.test(source)) forms.set(name, source);
        return isDouble;
      });
      return [...new Set(doubles.map((source) => PACKAGE.exec(source)![1]!))];
    },
    /** A message with its stack as far as it tells something, by places in the sources. */
    inSources(message: string): string {
      places ??= new SourceMap(readMap());
      const lines = message.replace(PLACE, (_, line, column) => {
        const { originalSource, originalLine } = places!.findEntry(line - 1, column - 1) as SourceMapping;
        return `${originalSource}:${originalLine + 1}`;
      });
      const telling = lines.split('\n').filter((line) => !BEATEN_TRACK.test(line));
      return telling.slice(0, MOST_LINES).join('\n');
    },
  };
}
