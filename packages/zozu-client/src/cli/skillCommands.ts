import type { Command } from 'commander'
import { installSkill, SKILL_TARGET_NAMES, SKILL_TARGETS, type SkillTarget } from '../agentSetup'
import { skillsSource } from '../self'
import type { CommandContext } from './context'

export function addSkillCommands(program: Command, { env, print }: CommandContext): void {
  program
    .command('skills')
    .description('The varlo skill, which teaches an agent to join, pair and answer with this tool')
    .command('install')
    .description(
      "Copy the varlo skill into Claude Code's and Codex's personal skills folders " +
        '(~/.claude/skills, ~/.agents/skills), replacing an earlier copy',
    )
    .option('--claude', 'only for Claude Code')
    .option('--codex', 'only for Codex')
    .action(async (options: Partial<Record<SkillTarget, boolean>>) => {
      const picked = SKILL_TARGETS.filter((target) => options[target])
      const installed: { target: SkillTarget; path: string }[] = []
      for (const target of picked.length > 0 ? picked : SKILL_TARGETS) {
        installed.push({ target, path: await installSkill(target, skillsSource(env), env) })
      }
      const lines = installed.map(
        ({ target, path }) => `Installed the varlo skill for ${SKILL_TARGET_NAMES[target]} in ${path}`,
      )
      await print(
        installed,
        [...lines, "A session started from now on finds it; one that's running may need restarting."].join('\n'),
      )
    })
}
