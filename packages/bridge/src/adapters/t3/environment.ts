/*
 * Holds T3 Code's project and thread records in two maps keyed by id, and turns them into rows for
 * a picker. A new listing replaces both maps whole; repository data that comes later is patched
 * into the projects already held. The readers join a thread to its project by projectId, and the
 * scope says how each row is shared.
 */
import type { T3ThreadRow } from '@varlo/protocol/t3Sharing'
import type { T3Project, T3Thread } from './records'
import type { ThreadScope } from './scope'
import { isListed, stateOf, waitsForPerson } from './threadRules'

/** T3 Code's projects and threads, as its shell stream last told them. */
export class T3Environment {
  projects = new Map<string, T3Project>()
  threads = new Map<string, T3Thread>()

  replace({ projects, threads }: { projects: T3Project[]; threads: T3Thread[] }): void {
    this.projects = new Map(projects.map((project) => [project.id, project]))
    this.threads = new Map(threads.map((thread) => [thread.id, thread]))
  }

  /** T3 Code finds a project's repository some time after it has listed the project. */
  takeRepositories(projects: T3Project[], resolvedRoots: string[]): void {
    for (const { id, workspaceRoot = '', repositoryIdentity } of projects) {
      const known = this.projects.get(id)
      // An id that isn't held gives undefined, which never equals a string, so it is skipped here
      // as well as a project whose folder differs.
      if (known?.workspaceRoot !== workspaceRoot) continue
      // A root in resolvedRoots takes the new answer even if that is undefined; any other root
      // only fills a gap.
      if (resolvedRoots.includes(workspaceRoot) || !known.repositoryIdentity)
        known.repositoryIdentity = repositoryIdentity
    }
  }

  repoOf({ projectId = '' }: T3Thread): string | undefined {
    const project = this.projects.get(projectId)
    return project?.repositoryIdentity?.canonicalKey ?? project?.workspaceRoot
  }

  /** For the person on this computer to pick from. */
  rows(scope: ThreadScope): T3ThreadRow[] {
    return [...this.threads.values()].filter(isListed).map((thread) => {
      const { id, title = '', projectId, updatedAt } = thread
      const project = this.projects.get(projectId ?? '')
      const state = waitsForPerson(thread) ? 'waiting' : stateOf(thread)
      return {
        id,
        title,
        projectId,
        project: project?.title?.trim() || project?.workspaceRoot?.split(/[/\\]/).findLast(Boolean) || 'No repo',
        projectRoot: project?.workspaceRoot,
        state: state === 'unknown' ? 'idle' : state,
        updatedAt,
        shared: scope.allows(id),
        fromZozu: scope.isFromZozu(id),
      }
    })
  }
}
