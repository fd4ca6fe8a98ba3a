import { join, resolve } from 'node:path';
import { bundled } from '../bundling';

const ROOT = resolve(__dirname, '../..');

/** One script for a browser, with the phone's toolkit replaced by its counterpart for the web. */
export async function bundleKit(): Promise<string> {
  const [script] = await bundled({
    entryPoints: [join(ROOT, 'simulator/kit/page.tsx')],
    platform: 'browser',
    format: 'iife',
    jsx: 'automatic',
    alias: { 'react-native': 'react-native-web' },
    resolveExtensions: ['.web.tsx', '.web.ts', '.web.js', '.tsx', '.ts', '.mjs', '.js', '.json'],
    loader: { '.js': 'jsx', '.ttf': 'dataurl', '.wav': 'dataurl', '.png': 'dataurl' },
    define: {
      // The toolkit would look for its own development server.
      __DEV__: 'false',
      global: 'globalThis',
      'process.env': '{"NODE_ENV":"development","EXPO_OS":"web"}',
      'process.env.NODE_ENV': '"development"',
      'process.env.EXPO_OS': '"web"',
    },
  });
  return script!.text;
}
