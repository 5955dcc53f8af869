import type { ClassDataModule } from '../../class-data/shared/class-data'
import type { DynamicDesktopSettings } from './desktop-settings'

/** The class data from which the wallpaper's modules are made. The seats come by themselves, with the pupils' names. */
export function neededModules({ modules, displayMode }: Pick<DynamicDesktopSettings, 'modules' | 'displayMode'>): ClassDataModule[] {
  const uses: [shown: boolean, ...needs: ClassDataModule[]][] = [
    [true, 'safety'],
    [modules.courses, 'courses', 'periods'],
    [displayMode === 'break_only', 'periods'],
    [modules.homework, 'homework'],
    [modules.missingHomework, 'studentHomework', 'students'],
    [modules.notices, 'todos', 'broadcasts'],
    [modules.praise, 'praise', 'students'],
    [modules.teacherMessage, 'teacherMessage'],
    [modules.cadres || modules.duty, 'cadres'],
    [modules.birthdays, 'students'],
    [modules.ranking, 'ranking'],
    [modules.schoolRanking, 'schoolRanking'],
    [modules.checkins, 'checkins'],
    [modules.groups, 'studentGroups'],
  ]
  return [...new Set(uses.flatMap(([shown, ...needs]) => (shown ? needs : [])))]
}
