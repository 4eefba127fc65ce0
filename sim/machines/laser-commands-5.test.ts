/*
 * Runs the shared command cases for the LR390 with either firmware.
 */
import { testCommands } from './command-cases';

await testCommands(['LR390', 'LR390, old firmware']);
