/*
 * Runs the shared command cases against the LR360 and LR380.
 */
import { testCommands } from './command-cases';

await testCommands(['LR360', 'LR380']);
