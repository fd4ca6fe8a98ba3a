const { bundleForPhone } = require('./bundle');
const { installPackages } = require('./packages');
const { Advice, main } = require('./run');

main(async () => {
  await installPackages();
  await require('../e2e/setup')();
  await bundleForPhone();
  // As on a phone: development builds check more than they need to work.
  process.env.NODE_ENV = 'production';
  require('tsx/cjs');
  const { bundleForNode } = require('../simulator/headless/bundle');
  // Nor does a phone's build name each function anew whenever it is made, as the sources do that are read here directly.
  const bench = await bundleForNode('bench', "export * from './simulator/bench';");
  const { findMissedGoals, measureAll, toTable } = require(bench);

  console.error('Measuring; this takes a few minutes ...');
  // The application's own log has no place beside the table.
  const print = console.log;
  console.log = () => undefined;
  const measures = await measureAll();
  print(toTable(measures));
  const missed = findMissedGoals(measures);
  if (missed.length > 0) throw new Advice(`Above its goal: ${missed.join('; ')}.`);
  process.exit();
});
